-- The kind of mail server beside which the suite works.
CREATE TABLE tb_exchenv (id TEXT(50) COLLATE NOCASE PRIMARY KEY, modexch LONG, ismailboxserver YESNO);
INSERT INTO tb_exchenv VALUES ('exchenv', 2, -1);
