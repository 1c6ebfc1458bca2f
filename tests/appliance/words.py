"""What happens at the appliance, told to a person."""

from messages import BY_NAME
from records import say_fields

SENTENCES = {
    "listening": "Listening on port {port}. Agents have to trust {authority}",
    "error": "That doesn't work: {text}",
}

# Of an agent, which may have several connections.
DEEDS = {
    "connected": "connects",
    "upgrade": "wants to talk to {host}",
    "asksForBuild": "asks which build it should have",
    "good": "has the right build",
    "leaving": "needs another build, but doesn't want it now",
    "needsUpdate": "wants an installer for {platform}",
    "complaint": "makes a mistake: {text}",
    "closed": "has left",
}


def _deed(event):
    name = event["event"]
    if name in DEEDS:
        return DEEDS[name].format(**event)
    if name.startswith("/"):
        return f"asks for {name}"
    message = BY_NAME[name]
    return message.does + say_fields(event, message.fields)


def tell(event):
    if sentence := SENTENCES.get(event["event"]):
        return sentence.format(**event)
    return f"Connection {event['connection']}: the agent {_deed(event)}"
