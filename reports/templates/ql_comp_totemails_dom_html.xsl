<?xml version="1.0" encoding="utf-8"?>
<!-- Mail by domain, as a page. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_traffic.xsl"/>

  <xsl:variable name="title">Mail by domain</xsl:variable>
  <xsl:variable name="subtitle">Where mail came from, and where it went</xsl:variable>
  <xsl:variable name="row-noun" select="'domain'"/>
</xsl:stylesheet>
