"""What happens at the appliance, told to a person."""

from messages import BY_NAME
from records import say_fields

SENTENCES = {
    "listening": "Listening on port {port}. Agents have to trust {authority}",
    "connected": "Agent {connection} connects",
    "upgrade": "Agent {connection} wants to talk to {host}",
    "asksForBuild": "Agent {connection} asks which build it should have",
    "good": "Agent {connection} has the right build",
    "leaving": "Agent {connection} needs another build, but doesn't want it now",
    "needsUpdate": "Agent {connection} wants an installer for {platform}",
    "complaint": "Agent {connection} makes a mistake: {text}",
    "closed": "Agent {connection} is gone",
    "error": "That doesn't work: {text}",
}


def tell(event):
    if sentence := SENTENCES.get(event["event"]):
        return sentence.format(**event)
    if event["event"].startswith("/"):
        return f"Agent {event['connection']} asks for {event['event']}"
    message = BY_NAME[event["event"]]
    return f"Agent {event['connection']} {message.does}{say_fields(event, message.fields)}"
