import { text } from 'node:stream/consumers';
import { desktop } from '../core/desktop.ts';

/** A page sends a document to "/pdf" and gets it back as a PDF, to be kept as a file. */
export function servePdf(): void {
  desktop().serveBytes('/pdf', async (request, response) => {
    const pdf = await desktop().hidden.pdf(await text(request));
    response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(pdf);
  });
}
