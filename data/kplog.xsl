<?xml version="1.0" encoding="UTF-8"?>
<!-- Shows an XML log file in a browser. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:output method="html" encoding="UTF-8"/>

  <xsl:template match="/log">
    <html>
      <head>
        <title><xsl:value-of select="@app"/> on <xsl:value-of select="@host"/></title>
        <style>
          body { background: black; color: silver; font-family: monospace; }
          td { padding-right: 1em; vertical-align: top; white-space: pre-wrap; }
          .MSG { color: white; }
          .ERR { color: red; }
        </style>
      </head>
      <body>
        <h3>
          <xsl:value-of select="concat(@app, ' ', @version, ', host ', @host, ', process ', @pid)"/>
        </h3>
        <table><xsl:apply-templates select="trace"/></table>
      </body>
    </html>
  </xsl:template>

  <xsl:template match="trace">
    <tr class="{@level}">
      <td><xsl:value-of select="@date"/></td>
      <td><xsl:value-of select="@time"/></td>
      <td><xsl:value-of select="@mod"/></td>
      <td><xsl:value-of select="@level"/></td>
      <td>
        <xsl:if test="@color != ''">
          <xsl:attribute name="style">color: <xsl:value-of select="@color"/></xsl:attribute>
        </xsl:if>
        <xsl:value-of select="."/>
      </td>
    </tr>
  </xsl:template>
</xsl:stylesheet>
