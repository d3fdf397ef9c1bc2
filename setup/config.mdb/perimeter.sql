-- Where mail comes from outside. A new installation takes it itself: it knows no other perimeter servers, and does not
-- count those of the hosted mail service.

-- The one row of switches; each feature brings its own columns of it.
CREATE TABLE edt (
  id LONG PRIMARY KEY,
  notperimetersmtp LONG,
  UseSkywardPerimeters LONG
);
INSERT INTO edt VALUES (1, 0, 0);

CREATE TABLE perimetersmtpservers (
  ip TEXT(255) COLLATE NOCASE,
  description TEXT(255) COLLATE NOCASE,
  id LONG
);
