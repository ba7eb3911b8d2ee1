/*
 * Turns a month's memos into the XML billing file, with its name, its reference and its totals.
 * Codes and matricules are checked before anything is built, so one bad memo refuses the whole
 * file. The lines that cnsLines picks from each memo feed the invoices and the header alike, which
 * keeps the sums of the two levels in step. Sums are taken in cents and become text only when
 * written. The numbers written as referenceFacture are those that memoNumbersIn later finds in a
 * stored file.
 */
import { inEuros } from '#shared/healthnet/amounts.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { cnsLines, sumOf } from '#shared/healthnet/memo-state.ts';
import type { HealthNetFile, HealthNetMemo, HealthNetMemoLine } from '#shared/healthnet/records.ts';
import { isMatricule } from '#shared/healthnet/validation.ts';
import { type Cents, cents, euros } from '#shared/money.ts';
import { element, withDeclaration } from '#shared/xml/write.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { accidentElement, ORGANISME } from './elements.ts';
import { healthNetFileName } from './file-names.ts';

interface Fac {
  /** The billed month, and the file's place among those of that month: 0 for "A". */
  period: string;
  sequence: number;
  billerCode: string;
  sendDate: string;
  /** The file's place among those of the year. */
  sendNumber: number;
  executantCode: string;
  /**
   * Their order is kept in the file and gives each invoice its running number.
   */
  memos: readonly { memo: HealthNetMemo; matricule: string }[];
}

/** The month's billing file, as it is to leave on the day. */
export function buildFacFile(
  { period, sequence, billerCode, sendDate, sendNumber, executantCode, memos }: Fac,
  { cadre, xmlLayout, defaultPlace }: HealthNetConfig,
): { name: string; reference: string; xml: string; totals: HealthNetFile['totals'] } {
  if (!/^\d{8}$/.test(billerCode)) refuseHealthNet('billerCode');
  if (!/^\d{8}$/.test(executantCode)) refuseHealthNet('executantCode');
  // The refusal carries the memo's number, so that the user can find the one to correct.
  for (const { memo, matricule } of memos)
    if (!isMatricule(matricule)) refuseHealthNet('matricule', memo.number);

  // Period "2024-03" with sequence 1 gives "2024-03B". Only the sequences 0 to 25 yield the
  // letters A to Z.
  const reference = `${period}${String.fromCharCode(65 + sequence)}`;
  const [year = '', month = ''] = period.split('-');
  // Taken with the same cnsLines as each invoice below, so that the header's totals equal the sum
  // of the invoices.
  const billed = memos.flatMap(({ memo }) => cnsLines(memo));
  const [brut, net] = [sumOf(billed, 'brut'), sumOf(billed, 'net')];
  // Each line counts as one act, so its gross amount is also the unit price. The reference is the
  // one kept with the line, whereas the running number starts again at 1 in every memo. An empty
  // place falls back to the configured one, and title and accident are repeated from the memo.
  const line = (memo: HealthNetMemo, { date, code, lieu, ...line }: HealthNetMemoLine, index: number) =>
    element('prestation', [
      element('referencePrestation', line.reference),
      element('numeroOrdrePrestation', index + 1),
      element('acte', element('codeTarif', code)),
      element('periodePrestation', element('dateDebut', date)),
      element('demandePrestation', sums(1, cents(line.brut), cents(line.net))),
      element('montantUnitaire', amount(cents(line.brut))),
      element('lieuPrestation', lieu || defaultPlace),
      element('identifiantExecutant', executantCode),
      element('numeroTitre', memo.titre),
      accidentElement(memo.accident),
    ]);
  const root = element('decompteFacturation', [
    element('typeDecompte', [
      element('cadreLegal', cadre),
      element('layout', xmlLayout),
      element('type', 'FAC'),
    ]),
    element('entete', [
      element('identifiantFacturier', billerCode),
      element('organisme', ORGANISME),
      element('dateEnvoi', sendDate),
      element('referenceFichierFacturation', reference),
      element('periodeDecompte', [element('exercice', Number(year)), element('mois', Number(month))]),
      element('demandeDecompte', sums(memos.length, brut, net)),
    ]),
    memos.map(({ memo, matricule }, index) => {
      const lines = cnsLines(memo);
      return element('facture', [
        element('referenceFacture', memo.number),
        element('numeroOrdreFacture', index + 1),
        element('identifiantPersonneProtegee', matricule.replace(/\D/g, '')),
        element('dateEtablissementFacture', memo.date),
        lines.map((each, index) => line(memo, each, index)),
        element('demandeFacture', sums(lines.length, sumOf(lines, 'brut'), sumOf(lines, 'net'))),
      ]);
    }),
  ]);
  const envoi = String(sendNumber);
  // The year in the name is that of sending, not of billing: December 2023 sent on 2024-01-10 as
  // file 2 has 202402 in its name and "2023-12A" as its reference.
  const name = healthNetFileName({
    ...{
      billerCode,
      year: sendDate.slice(0, 4),
      envoi,
      cadre,
      type: 'FAC',
      layout: xmlLayout,
      sendDate,
      reference,
    },
  });
  // The totals leave here in euros, converted from the same cents that the header was written
  // from.
  return {
    name: `${name}.XML`,
    reference,
    xml: withDeclaration(root),
    totals: { count: memos.length, brut: inEuros(brut), net: inEuros(net) },
  };
}

const amount = (value: Cents) => euros(value, '.');
/**
 * The same four elements serve three levels, and only the meaning of the count changes: 1 for a
 * line, the number of lines for an invoice, the number of memos for the file.
 */
const sums = (nombre: number, brut: Cents, net: Cents) => [
  element('nombre', nombre),
  element('devise', 'EUR'),
  element('montantBrut', amount(brut)),
  element('montantNet', amount(net)),
];

/** Reads from a stored billing file which memos it names. */
export const memoNumbersIn = (xml: string): number[] =>
  [...xml.matchAll(/<referenceFacture>(\d+)<\/referenceFacture>/g)].map(([, number]) => Number(number));
