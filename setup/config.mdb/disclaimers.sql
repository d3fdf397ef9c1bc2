-- The disclaimers for mail that leaves. A new installation has none.
CREATE TABLE disclaimers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  displayname TEXT(255) COLLATE NOCASE,
  enabled LONG DEFAULT 1,
  object_id TEXT(255) COLLATE NOCASE,  -- a domain, or the identifier of a user or a group
  object_type LONG,                    -- which of them, for the console
  text_disclaimer LONGTEXT COLLATE NOCASE,
  html_disclaimer LONGTEXT COLLATE NOCASE,
  disclaimer_pos LONG DEFAULT 2,       -- 1 top, 2 bottom
  encoding_text LONG DEFAULT 1,        -- when a body's charset lacks a character: 0 question marks, 1 UTF-8
  encoding_html LONG DEFAULT 1         -- the same, or 2 numeric references
);

-- Senders and recipients for whose mail a disclaimer is left out.
CREATE TABLE Disclaimers_Exclusions (
  disclaimerid LONG,
  object TEXT(255) COLLATE NOCASE
);
