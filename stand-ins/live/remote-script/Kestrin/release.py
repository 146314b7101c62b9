RELEASE = "stand-in"
