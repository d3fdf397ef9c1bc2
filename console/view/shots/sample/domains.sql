INSERT INTO domain_list (entry, description) VALUES
  ('example.com', 'Our company'),
  ('shop.example.com', 'Orders and invoices'),
  ('example.org', '');
