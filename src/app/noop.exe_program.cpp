// Stands in for the old client after a downgrade, until that one's installer brings the real one.
int main() {}
