-- The kind of mail server beside which the suite works.
CREATE TABLE tb_exchenv (id TEXT(50) COLLATE NOCASE PRIMARY KEY, modexch LONG);
INSERT INTO tb_exchenv VALUES ('exchenv', 2);
