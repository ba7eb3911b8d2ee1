/*
 * Lays out the fee note for a course of treatment as letter sheets, with one row per billed line
 * and a closing block of totals, signature and remarks. `buildMemoireSheet` takes the facts above
 * the table from `factsOf` and the sentences below it from `remarksOf`; both drop what is empty,
 * so a sparse memo prints no blank labels. The amounts come from the memo's lines and its mode of
 * payment.
 */
import { printedDay, printedShortDay } from '../../dates.ts';
import type { HealthNetConfig } from '../../healthnet/config.ts';
import { patientDue, sumOf } from '../../healthnet/memo-state.ts';
import type { HealthNetMemo } from '../../healthnet/records.ts';
import { cents, euros } from '../../money.ts';
import { html } from '../html.ts';
import { letterSheets } from '../letter.ts';
import { patientIdentifier } from '../pages/values.ts';
import { formatProviderCode, fullName, joined, type PrintedDoctor, type PrintedPatient } from '../people.ts';
import type { PrintedDocument } from '../print.ts';
import { extraHeight, type Signature, signatureSlot } from '../signature.ts';

interface Memoire {
  memo: HealthNetMemo;
  patient: PrintedPatient;
  /** Whom it goes to, line by line. */
  receiver: readonly string[];
  doctor: PrintedDoctor;
  /** The code under which the CNS is billed. */
  billerCode: string;
  /**
   * May be empty; the request to pay is then left out.
   */
  bankDetails: string;
  signature: Signature | null;
  labels: HealthNetConfig['labels'];
}

/** The fee note of a course's sessions. Its layout is our own. */
export function buildMemoireSheet(memoire: Memoire): PrintedDocument {
  const { memo, receiver, doctor, signature, bankDetails, labels } = memoire;
  // Used for the total, for the decision whether to ask for payment and for the amount in that
  // request, so they agree.
  const due = patientDue(memo);
  const title = `MÉMOIRE D’HONORAIRES N° ${memo.number} du ${printedDay(memo.date)}`;
  // The cells of a row must follow the order of `columns`. A place without a label prints its
  // code, an unknown act an empty cell. The amount asked of the CNS is 0 unless the mode is `TP`,
  // even if the lines have a net amount. Payment is requested only while the memo is unpaid and
  // something is due. `closingHeight` has to grow with the closing block, here by what the
  // signature adds.
  const sheets = letterSheets({
    doctor,
    receiver,
    title: [memo.deletedAt && html`<div style="color:#c1121f;letter-spacing:3px">ANNULÉE</div>`, title],
    facts: factsOf(memoire),
    columns: [
      { title: 'Date', width: 20 },
      { title: 'Acte', width: 17 },
      { title: 'Libellé', width: 52 },
      { title: 'Lieu', width: 23 },
      { title: 'Brut €', width: 19, isAmount: true },
      { title: 'CNS €', width: 19, isAmount: true },
      { title: 'Patient €', width: 25, isAmount: true },
    ],
    rows: memo.lines.map(({ date, code, lieu, isIndemnity, ...line }) => [
      printedShortDay(date),
      code,
      (isIndemnity ? labels.indemnities : labels.acts)[code] ?? '',
      (lieu && (labels.places[lieu] ?? lieu)) || '',
      cents(line.brut),
      cents(line.net),
      cents(line.part),
    ]),
    closing: html`<div class="closing">
<div>${memo.paidAt && `Pour acquit, le ${printedDay(memo.paidAt)}`}<p>Signature et cachet :</p>${signatureSlot(signature)}</div>
<table><tr><th>Total brut</th><td>${euros(sumOf(memo.lines, 'brut'))} €</td></tr>
<tr><th>Demandé à la CNS</th><td>${euros(memo.mode === 'TP' ? sumOf(memo.lines, 'net') : 0)} €</td></tr>
<tr><th>À charge du patient</th><td>${euros(due)} €</td></tr></table>
</div>
<div style="font-size:9.5pt;line-height:1.3">${remarksOf(memo).map((remark) => html`<p>${remark}</p>`)}
${!memo.paidAt && due > 0 && bankDetails && html`<p>Prière de régler ${euros(due)} € sur le compte ${bankDetails}, référence ${memo.number}.</p>`}</div>`,
    closingHeight: 85 + extraHeight(signature),
  });
  return { title: `Mémoire d'honoraires ${memo.number}`, sheets };
}

function factsOf({ memo, patient, billerCode }: Memoire): [label: string, value: string][] {
  const { accident } = memo;
  const modes = { TP: 'tiers payant', PD: 'paiement direct', BILL: 'à charge du patient' };
  // An accident number takes precedence, and the date stands in when there is none. A rate of 0
  // counts as empty.
  const facts: [string, string | null | undefined][] = [
    ['Patient', fullName(patient)],
    patientIdentifier(patient),
    ['Code facturier', formatProviderCode(billerCode)],
    ['Règlement', modes[memo.mode]],
    ['Titre', memo.titre],
    ['Taux de prise en charge', memo.taux ? `${memo.taux} %` : ''],
    accident?.number ? ['N° accident', accident.number] : ['Date accident', printedDay(accident?.date)],
  ];
  // Returning a list of one pair or of none lets `flatMap` filter and narrow the type in one step.
  return facts.flatMap(([label, value]) => (value ? [[label, value]] : []));
}

function remarksOf(memo: HealthNetMemo): string[] {
  const indemnities = memo.lines.filter(({ isIndemnity }) => isIndemnity);
  // Begins with a space because it is set directly behind a word in the refusal; without a date
  // nothing is added there.
  const decided = memo.finalDecisionDate ? ` (décision du ${printedDay(memo.finalDecisionDate)})` : '';
  // Each entry is a sentence or whatever its condition left over: null, an empty string, false, or
  // 0 from `indemnities.length`.
  const remarks = [
    memo.prescriberCode &&
      joined(' ', 'Code prestataire du médecin prescripteur :', formatProviderCode(memo.prescriberCode)),
    memo.ordonnanceDate &&
      `Date d’établissement de l’ordonnance médicale : ${printedDay(memo.ordonnanceDate)}`,
    indemnities.length &&
      `Montant réclamé au titre de convenance personnelle : ${euros(sumOf(indemnities, 'brut'))} €`,
    memo.mode === 'BILL' &&
      memo.refusal &&
      `Refus de la prise en charge par la CNS${decided} : ${memo.refusal}`,
  ];
  // Checking for a string also removes that 0, which would otherwise be printed as a remark.
  return remarks.filter((remark) => typeof remark === 'string' && remark !== '') as string[];
}
