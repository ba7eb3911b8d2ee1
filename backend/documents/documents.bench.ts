/*
 * Times two ways to a PDF and returns the comparison. `ours` reads the stored row, renders it and
 * prints it in the hidden browser; `bare` loads and prints HTML that was rendered once beforehand.
 * The difference is therefore the cost of reading, rendering and the hidden browser.
 */
import { tmpdir } from 'node:os';
import { HiddenBrowser } from '#desktop/hidden.ts';
import { ScreenServer } from '#desktop/server.ts';
import { launchBrowser } from '#desktop/shared-browser.ts';
import { localDay, localMoment } from '#shared/dates.ts';
import { renderRecord } from '#shared/documents/pages/render.ts';
import { printable } from '#shared/documents/print.ts';
import { compare, type Figure, timed } from '../../tools/compare.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { insert } from '../core/database.ts';
import { sampleBodies } from './demo/samples.ts';
import { formStore, pageContext } from './documents.ts';

/** A stored work-incapacity certificate to its PDF, against a bare browser that loads and prints the finished page. */
export async function bench(): Promise<Figure[]> {
  const installation = openInstallation();
  const server = new ScreenServer({ screens: tmpdir(), answer: async () => {} });
  // The hidden browser is given the server's port, so the server must be listening first.
  await server.listen();
  const hidden = new HiddenBrowser(server.port);
  const browser = await launchBrowser({ args: [] });
  try {
    const here = addDoctor();
    const card = { matricule: '1893120105732', title: '', name: 'Jean', surname: 'Muller', address: '' };
    const patientId = insert(here.db, 'patients', card);
    const body = { ...sampleBodies(localDay()).certTravail, createdAt: localMoment() };
    const id = formStore('certTravail').add(here, patientId, body);
    const { get } = formStore('certTravail');
    const pageOf = async () =>
      printable(await renderRecord('certTravail', get(here.db, id)!, pageContext(here.db, patientId)));
    const [html, page] = [await pageOf(), await browser.newPage()];

    // `pageOf` runs inside the timed function, so every run reads and renders the row again.
    const ours = () => timed(async () => hidden.pdf(await pageOf()));
    const bare = () =>
      timed(async () => {
        await page.setContent(html);
        await page.pdf({ preferCSSPageSize: true, printBackground: true, tagged: false });
      });
    // The result is dropped, which keeps the start-up costs of both sides out of the returned
    // figure.
    await compare('warm-up', ours, bare, 5);
    return [await compare('certificate-pdf', ours, bare, 30)];
  } finally {
    // The installation closes last, once nothing that uses it is still running.
    await Promise.all([browser.close(), hidden.close(), server.close()]);
    await installation.close();
  }
}
