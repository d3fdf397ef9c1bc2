-- Only the value 1 switches something on. With chkrunonwords at 1 whole words count; at 0 also parts of longer ones.

-- The keyword whitelist.
CREATE TABLE keywordallow (id LONG PRIMARY KEY, chkbody LONG, chksubject LONG, chkrunonwords LONG);
INSERT INTO keywordallow VALUES (1, 0, 0, 1);
CREATE TABLE keywordallowbody (word TEXT(255) COLLATE NOCASE);
CREATE TABLE keywordallowsubject (word TEXT(255) COLLATE NOCASE);

-- Keyword checking. Its two lists have the form of modules/keywordcheck/stored_list.h.
CREATE TABLE antispam (
  id LONG PRIMARY KEY,
  chkbody LONG,
  chksubject LONG,
  chkemail LONG,  -- the sender's name, with the subject's list
  chkrunonwords LONG,
  body LONGBINARY,
  bodyoperand LONGBINARY,
  subject LONGBINARY,
  subjectoperand LONGBINARY
);
INSERT INTO antispam VALUES (1, 1, 1, 0, 1, NULL, NULL, NULL, NULL);
