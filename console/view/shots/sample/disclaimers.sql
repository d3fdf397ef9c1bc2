INSERT INTO disclaimers (displayname, enabled, object_id, object_type, text_disclaimer, html_disclaimer) VALUES
  ('Company details', 1, 'example.com', 1, 'Example Ltd, 1 High Street, London',
   '<p><b>Example Ltd</b>, 1 High Street, London</p>'),
  ('Holiday greetings', 0, 'shop.example.com', 1, 'We are closed until 2 January.', '');
INSERT INTO Disclaimers_Exclusions VALUES (1, 'fax@example.net'), (1, 'orders@supplier.example');
