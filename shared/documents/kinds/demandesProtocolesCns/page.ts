/*
 * Prints a protocol request by building, for each row, the request page that its protocole calls
 * for, then passing the row to that page's render or tooLong.
 */
import type { JsonRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import type { Room } from '../../pages/plain-form.ts';
import { requestPage } from '../../pages/request-page.ts';
import { cnsProtocolCatalogue } from './catalogue.ts';
import { form } from './form.ts';
import { isProtocol, protocolTitles } from './titles.ts';

export const render = (row: JsonRow, context: PageContext) => pageOf(row).render(row, context);

export const tooLong = (row: JsonRow) => pageOf(row).tooLong(row);

const roomOf = (lignes: number[]): Room => ({
  width: Math.min(...lignes),
  lines: lignes.length > 1 ? lignes.length : undefined,
});

function pageOf({ protocole = '' }: JsonRow) {
  // This check must come first: the catalogue lookup and both non-null assertions below rely on a
  // known key.
  if (!isProtocol(protocole)) throw new Error(`Demande de prise en charge inconnue : ${protocole}`);
  const rooms = cnsProtocolCatalogue[protocole].fields.flatMap((field) => {
    const written = field.type === 'check' ? field.precision : field.type === 'texte' && field;
    return written ? [[written.key, roomOf(written.lignes)]] : [];
  });
  return requestPage({
    form: form.ofType!(protocole)!,
    title: 'Demande à la CNS',
    subtitle: protocolTitles[protocole].titre,
    rooms: Object.fromEntries(rooms),
  });
}
