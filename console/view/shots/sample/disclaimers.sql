INSERT INTO disclaimers (displayname, enabled, object_id, object_type, text_disclaimer, html_disclaimer) VALUES
  ('Company details', 1, 'example.com', 0, 'Example Ltd, 1 High Street, London',
   '<p><b>Example Ltd</b>, 1 High Street, London</p>'),
  ('Holiday greetings', 0, 'shop.example.com', 0, 'We are closed until 2 January.', '');
