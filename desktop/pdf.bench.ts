/*
 * Times the printing of one small invoice in two ways: through the hidden browser, which gets the
 * HTML on each run, and through a separately launched browser whose page is filled once
 * beforehand. Both run as closures handed to the same comparison, and the caller gets the figure
 * of the longer round.
 */
import { tmpdir } from 'node:os';
import { compare, type Figure, timed } from '../tools/compare.ts';
import { HiddenBrowser } from './hidden.ts';
import { ScreenServer } from './server.ts';
import { launchBrowser } from './shared-browser.ts';

const row = '<tr><td>C1</td><td>Consultation normale</td><td>26/12/2026</td><td>56,70 €</td></tr>';
const invoice = `<!doctype html><style>
  body { margin: 20mm; font: 10pt sans-serif } td { padding: 2mm; border-bottom: 1px solid #ccc }
</style><h1>Mémoire d’honoraires</h1><table>${row.repeat(20)}</table>`;

/** An A4 page from its HTML to its PDF, against a browser that only prints the page it already shows. */
export async function bench(): Promise<Figure[]> {
  const server = new ScreenServer({ screens: tmpdir(), answer: async () => {} });
  await server.listen();
  // The port is 0 until listen() has settled, so this must come after it.
  const hidden = new HiddenBrowser(server.port);
  const browser = await launchBrowser({ args: [] });
  const page = await browser.newPage();
  await page.setContent(invoice);

  const ours = () => timed(() => hidden.pdf(invoice));
  const bare = () => timed(() => page.pdf({ format: 'A4', printBackground: true, tagged: false }));
  // This figure is dropped, which keeps the cost of the first runs out of the result.
  await compare('warm-up', ours, bare, 10);
  const figure = await compare('pdf', ours, bare, 60);
  await Promise.all([browser.close(), hidden.close(), server.close()]);
  return [figure];
}
