/** Makes an A4 PDF of plain lines for the demo. The first line of each page is its heading. */
export async function pdfFromTextPages(pages: readonly (readonly string[])[]): Promise<Uint8Array> {
  const { PDFDocument, PageSizes, StandardFonts } = await import('@cantoo/pdf-lib');
  const pdf = await PDFDocument.create();
  const regular = await pdf.embedFont(StandardFonts.Helvetica);
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold);
  for (const [heading = '', ...lines] of pages) {
    const page = pdf.addPage(PageSizes.A4);
    page.drawText(heading, { x: 60, y: 770, size: 15, font: bold });
    page.drawText(lines.join('\n'), { x: 60, y: 735, size: 11, lineHeight: 18, font: regular });
  }
  return pdf.save();
}
