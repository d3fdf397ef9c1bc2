-- The Bayesian filter. It is off in a new installation, and its three files do not exist yet.
CREATE TABLE antispam2_spamfilter (
  id LONG PRIMARY KEY,
  enable LONG,
  autogen LONG,         -- 1: the module makes the weights file of the two token files
  merge_interval LONG,  -- milliseconds between two looks at the files
  weights_file TEXT(255) COLLATE NOCASE,
  spam_tok_file TEXT(255) COLLATE NOCASE,
  ham_tok_file TEXT(255) COLLATE NOCASE
);
INSERT INTO antispam2_spamfilter
  VALUES (1, 0, 1, 10000, '{folder}/Data/weights.bsp', '{folder}/Data/spam.tok', '{folder}/Data/ham.tok');
