<?xml version="1.0" encoding="utf-8"?>
<!-- Sent mail, as CSV. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_csv.xsl"/>
</xsl:stylesheet>
