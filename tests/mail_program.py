"""A user's mail program: mail_program.py PORT PASSWORD COMMAND [FOLDER [ARGUMENT]]"""
import imaplib
import pathlib
import random
import re
import sys


def path_of(folder):
    return f'"Public/Spam filter/{folder}"'


def check(answer):
    assert answer[0] == "OK", answer
    return answer[1]


def list_folders(server):
    for line in check(server.list('""', '"Public/*"')):
        print(line.decode())


def drag(server, folder, directory):
    """Receives the files of the directory, and moves them from the inbox into the folder."""
    for file in sorted(pathlib.Path(directory).iterdir()):
        check(server.append("INBOX", None, None, file.read_bytes()))
    check(server.select("INBOX"))
    check(server.uid("MOVE", "1:*", path_of(folder)))


def subjects(server, folder):
    if check(server.select(path_of(folder), readonly=True)) != [b"0"]:
        for part in check(server.fetch("1:*", "(BODY.PEEK[HEADER.FIELDS (Subject)])")):
            if isinstance(part, tuple):
                print(re.sub(r"Subject: ", "", part[1].decode()).strip())


def work(server, folder, rounds):
    """Adds a mail, flags others, and removes one with the subject "picture", again and again."""
    check(server.select(path_of(folder)))
    pictures = check(server.uid("SEARCH", "SUBJECT", "picture"))[0].split()
    print("working", flush=True)
    for number in range(int(rounds)):
        check(server.append(path_of(folder), None, None, f"Subject: added {number}\r\n\r\nmore words\r\n".encode()))
        server.uid("STORE", "1:*", random.choice("+-") + "FLAGS.SILENT", random.choice([r"(\Seen)", r"(\Flagged)"]))
        if pictures:
            server.uid("STORE", pictures.pop(0), "+FLAGS.SILENT", r"(\Deleted)")
        server.expunge()


def main(port, password, command, *arguments):
    with imaplib.IMAP4("127.0.0.1", int(port)) as server:
        server.login("ann", password)
        {"list": list_folders, "drag": drag, "subjects": subjects, "work": work}[command](server, *arguments)


main(*sys.argv[1:])
