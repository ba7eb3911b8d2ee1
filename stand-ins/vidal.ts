import type { Handler } from './harness.ts';

/** The whole request, with its elements in their order. */
const requestShape = new RegExp(
  [
    '^<prescription><patient>',
    '(<dateOfBirth>\\d{4}-\\d\\d-\\d\\dT00:00:00</dateOfBirth>)?',
    '<gender>(MALE|FEMALE|UNKNOWN)</gender>',
    '(<weeksOfAmenorrhea>([1-9]|[1-3]\\d|4[0-5])</weeksOfAmenorrhea>)?',
    '(<breastFeeding>(NONE|(LESS|MORE)_THAN_ONE_MONTH)</breastFeeding>)?',
    '</patient><prescription-lines>',
    '(<prescription-line><drug>vidal://vmp/\\d+</drug></prescription-line>)+',
    '</prescription-lines></prescription>$',
  ].join(''),
);

const page = (text: string) => ({
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><h1>Service d’exemple, sans valeur médicale</h1><p>${text}</p>`,
});

/** The prescription check. Serve it over TLS with `requestCert`. Its only alert is a product that comes twice. */
export const prescriptionCheck: Handler = ({ method, url, headers, body, clientCertificate }) => {
  if (!clientCertificate) return { status: 403, body: 'client certificate required' };
  if (method !== 'POST' || url.pathname !== '/alerts/full/html') return undefined;
  if (headers['content-type'] !== 'text/xml' || !requestShape.test(String(body)))
    return { status: 400, body: 'malformed prescription' };
  const drugs = String(body).match(/vmp\/\d+/g)!;
  return page(`${drugs.length} ligne(s) reçue(s), dont ${drugs.length - new Set(drugs).size} en double.`);
};

/** Pages that need their style sheet, and a script to be complete. */
export const monographs: Handler = ({ url }) => {
  if (url.pathname === '/look.css')
    return { headers: { 'content-type': 'text/css' }, body: 'h1 { color: rgb(0, 80, 160) }' };
  const [id] = /(?<=^\/)\d+$/.exec(url.pathname) ?? [];
  if (!id) return undefined;
  return page(`Produit ${id}<link rel="stylesheet" href="look.css">
    <script>document.write('<p>Posologie d’exemple <a href="#end">plus bas</a></p>')</script>
    <p style="margin-top: 100vh" id="end">Fin de la page <a href="#" onclick="return false">Détails</a></p>`);
};
