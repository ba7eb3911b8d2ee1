/*
 * Turns a staged invoice with its lines and payments into an invoice to import, or into a note of
 * why it is left out. mediproInvoice reads the payments before the lines, since linesOf may have
 * to derive the CNS's and the patient's shares from them. Those shares then decide whether it is a
 * direct payment. If so, matchPayments looks for a payment for each share; otherwise paidShare
 * weighs all payments against the total. Amounts are counted in cents throughout.
 */
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { type InvoiceAccident, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { classicShares, type InvoiceShares } from '#shared/billing/payments.ts';
import { importedDirectPayment, type SharedLine } from '#shared/imports/direct-payment.ts';
import {
  blockText,
  importCents,
  importDay,
  isTrueCell,
  numberValue,
  recordId,
  valueText,
} from '#shared/imports/values.ts';
import { euros } from '#shared/money.ts';
import type { Database } from '../../core/database.ts';
import { type ImportPayment, lastPayment, paidShare, TOLERANCE } from '../payments.ts';
import type { ImportInvoice, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { DIRECT_PAYMENT_TYPE, paymentMethods } from './layout.ts';
import { rowsOf } from './store.ts';
import { accidentNumber } from './visits.ts';

interface Payment extends ImportPayment {
  /**
   * Null when the written mode is unknown and no account was found. A positive payment like that
   * puts a note on an invoice that isn't cancelled.
   */
  method: string | null;
  account: StagedRow | undefined;
}
interface Line extends SharedLine {
  /**
   * Empty when there is none, also where the export has 0.
   */
  memoire: string;
}

export function mediproInvoice(db: Database, row: StagedRow): ImportInvoice | LeftOut {
  const number = valueText(row.num_facture);
  const day = importDay(row.date_facture);
  const what = `Facture ${number} ${day ?? ''}`.trim();
  // The order of these three tests picks the reason: a credit note without a number is still
  // reported as a credit note.
  if (isTrueCell(row.NC)) return { kind: 'left-out', because: 'credit-note', what };
  if (!number) return { kind: 'left-out', because: 'draft-invoice', what };
  if (!day) return { kind: 'left-out', because: 'undated', what };

  const payments = paymentsOf(db, row, day);
  const lines = linesOf(db, row, day, payments);
  // Stands in for the total where `prix_total` is empty or 0.
  const sum = lines.reduce((total, line) => total + line.cents, 0);
  // After a reduction, less is due than the acts cost.
  const total = importCents(row.prix_total) || sum;
  const paid = payments.reduce((all, payment) => all + payment.cents, 0);
  const isClosed = isTrueCell(row.cloture);
  const isCancelled = isTrueCell(row.annule);
  // Closed although nothing came in: the doctor has given it up.
  const isUnpaid = payments.length ? paid <= 0 : importCents(row.reste_a_payer) >= total;
  // Say 5000 is due on a closed invoice without payments. With 5000 still open it is written off;
  // with 0 open it is assumed paid on its own day. Where payments exist but refunds have used them
  // up, it counts as unpaid too.
  const isWrittenOff = isClosed && !isCancelled && total > 0 && isUnpaid;
  const isAssumedPaid = isClosed && !isCancelled && !isWrittenOff && !payments.length;
  // Becomes `deletedAt`. A cancelled invoice takes its own date, then that of a credit note, then
  // the invoice's day, so that it doesn't come in as a live one for want of a date.
  const cancelled = isCancelled
    ? (importDay(row.date_annulation) ?? creditNoteDay(db, row, number) ?? day)
    : isWrittenOff
      ? day
      : null;

  // A direct payment has no other payer. `payer`, `direct`, `shares` and `matched` all follow from
  // this choice.
  const isPid = isDirectPayment(row, lines);
  const payer = isPid ? null : otherPayer(row, lines);
  const memoire = lines.find((line) => line.memoire)?.memoire;
  const direct = isPid ? importedDirectPayment(lines, { day, memoire }) : null;
  const shares = direct?.shares ?? classicShares(total, payer && { is_cns: 1 });
  const stamp = (of: string | null | undefined) => (of ? `${of} 00:00:00` : null);
  const assumed = isAssumedPaid ? stamp(day) : null;
  const last = lastPayment(payments);
  // Refunds are struck out first, so that a payment that was given back isn't taken for one of the
  // shares.
  const matched = isPid ? matchPayments(withoutRefunded(payments), shares, isClosed) : null;
  const whole = paidShare(payments, total, { invoice: what, isOnAccount: !payer && !cancelled });
  const byPatient = matched ? stamp(matched.byPatient?.day) : whole.paidAt;
  // With a payer, a closed invoice is settled whatever he has paid.
  const byCns = matched
    ? stamp(matched.byCns?.day)
    : (whole.paidAt ?? (isClosed && paid > 0 ? stamp(last?.day) : null));
  // Gives the payment method and the bank account. On an ordinary invoice it is the last payment,
  // and only if the patient owes something and the whole is settled.
  const payment = matched ? matched.byPatient : shares.patientAmount && whole.paidAt ? last : undefined;
  const remark = blockText(row.remarque);
  // The notes of paidShare are dropped for direct payments, which matchPayments judges, and for
  // cancelled invoices.
  const [partly] = isPid || cancelled ? [] : whole.notes;
  // The first reason that applies wins, so an invoice bears one note at most.
  const because =
    (isWrittenOff && 'written-off') ||
    partly?.because ||
    (!cancelled && payments.some((one) => one.cents > 0 && !one.method) && 'unknown-payment');
  // A side gets a payment day only if its share isn't zero. The amount of a partly paid invoice
  // has to come after `...shares`, else the full share would overwrite it.
  return {
    kind: 'invoice',
    reference: `facture:${row.id_facture}`,
    at: `${day} 00:00:00`,
    number,
    payer: payer?.name ?? null,
    // A cash desk has an account too.
    bankAccount: payment?.account && payment.method === 'bank' ? bankAccount(payment.account) : null,
    ...(because && {
      notes: [{ because, what: `${what} : ${euros(paid)} € / ${euros(total)} €` }],
    }),
    invoice: {
      createdAt: `${day} 00:00:00`,
      isPid: isPid ? 1 : 0,
      data: direct?.data ?? writeClassicData(lines, payer?.accident),
      ...shares,
      ...(partly?.because === 'partly-paid' && { patientAmount: whole.amount }),
      paidByPatientAt: shares.patientAmount ? (byPatient ?? assumed) : null,
      paymentMethod: payment?.method ?? null,
      paidByCnsAt: shares.cnsAmount ? (byCns ?? assumed) : null,
      mailAt: !isPid && isTrueCell(row.imprime) ? stamp(importDay(row.date_imprime) ?? day) : null,
      rappel1At: stamp(reminder(db, row, 1)),
      rappel2At: stamp(reminder(db, row, 2)),
      econnectorResponse: (isPid && valueText(row.PID_reponse)) || null,
      customInvoiceNumber: number,
      deletedAt: stamp(cancelled),
      details: JSON.stringify({
        source: 'medipro',
        medipro_id: row.id_facture,
        ...(remark && { remark }),
        // Whoever pays instead of the patient owes the whole invoice until he has paid all of it.
        ...(partly?.because === 'payer-paid-partly' &&
          !byCns && { medipro_paid_cents: paid, medipro_paid_at: last!.day }),
      }),
    },
  };
}

const sumOf = (lines: readonly Line[], key: 'cnsCents' | 'patientCents') =>
  lines.reduce((total, line) => total + line[key], 0);

/**
 * The order by `id_releve_compte` matters: withoutRefunded and matchPayments choose the first or
 * last of several payments by their place in this list.
 */
function paymentsOf(db: Database, row: StagedRow, invoiced: string): Payment[] {
  return rowsOf(db, 'paiement', 'FACTURE_ID_', row.id_facture ?? null)
    .sort((one, other) => Number(one.id_releve_compte) - Number(other.id_releve_compte))
    .map((payment) => {
      // Lower-cased for the lookup in `paymentMethods`. A mode that isn't found there counts as
      // "bank" if the payment has an account.
      const written = valueText(payment.mode_paiement).toLowerCase();
      const [account] = rowsOf(db, 'compte', 'id_compte', payment.COMPTE_ID_ ?? null);
      return {
        day: importDay(payment.date_paiement) ?? invoiced,
        cents: importCents(payment.montant),
        method: paymentMethods[written] ?? (account ? 'bank' : null),
        account,
      };
    });
}

function linesOf(db: Database, row: StagedRow, day: string, payments: readonly Payment[]): Line[] {
  const lines = rowsOf(db, 'fact_lignes', 'FACTURE_ID_', row.id_facture ?? null)
    .sort((one, other) => Number(one.id_fact_lignes) - Number(other.id_fact_lignes))
    .map((line): Line => {
      const total = importCents(line.Total_Ligne);
      return {
        ...blankCodeLine(String(numberValue(line.Quantite) ?? 1)),
        // The same import gives the same invoice, so that it is known again.
        uuid: `medipro-${row.id_facture}-${line.id_fact_lignes}`,
        code: valueText(line.Code).toUpperCase(),
        desc: valueText(line.Libelle),
        tarif: euros(total),
        dateOfService: importDay(line.date_prestation) ?? day,
        cents: total,
        cnsCents: importCents(line.PID_part_statutaire),
        patientCents: importCents(line.PID_participation_personnelle),
        memoire: valueText(line.PID_memoire).replace(/^0$/, ''),
      };
    });
  // The exported shares stand if some CNS share isn't zero and every line adds up: 4400 + 600 for
  // 5000 does, 4400 + 0 doesn't. In a direct payment, one line that fails sends all lines to
  // shareByPayments.
  const isShared =
    lines.some(({ cnsCents }) => cnsCents) &&
    lines.every((line) => line.cnsCents + line.patientCents === line.cents);
  return isShared || !isDirect(row) ? lines : shareByPayments(lines, payments);
}

/** Where the export lacks the shares, the larger payment was the CNS's. They are spread over the acts to the cent. */
function shareByPayments(lines: readonly Line[], payments: readonly Payment[]): Line[] {
  // If any line has a `memoire`, those without one are the patient's in full and take no part in
  // the split.
  const hasMemoire = lines.some(({ memoire }) => memoire);
  const isShared = (line: Line) => !hasMemoire || !!line.memoire;
  let amount = lines.filter(isShared).reduce((total, line) => total + line.cents, 0);
  // The 0 covers a list without payments. The CNS's share is then 0 on all lines, and
  // isDirectPayment makes it an ordinary invoice.
  const largest = Math.max(0, ...payments.map((payment) => payment.cents));
  // Capped at the cost of the shared acts, so that a larger payment doesn't push the patient's
  // share below zero.
  let cns = Math.min(largest, amount);
  return lines.map((line) => {
    if (!isShared(line)) return { ...line, cnsCents: 0, patientCents: line.cents };
    // Each line takes its part of what is still left, so rounding evens out by the last one. With
    // 2000 for three acts of 1000, the shares are 667, 667 and 666. The test of `amount` avoids a
    // division by zero.
    const share = amount ? Math.round((cns * line.cents) / amount) : 0;
    cns -= share;
    amount -= line.cents;
    return { ...line, cnsCents: share, patientCents: line.cents - share };
  });
}

/**
 * Looks at the type alone. linesOf can't ask isDirectPayment, which needs the shares that linesOf
 * is still working out.
 */
const isDirect = (row: StagedRow) => recordId(row.TYPEFACTURE_ID_) === DIRECT_PAYMENT_TYPE;

/** One that the CNS refused became an ordinary invoice. */
const isDirectPayment = (row: StagedRow, lines: readonly Line[]): boolean =>
  isDirect(row) &&
  !/^[02]$/.test(valueText(row.PID_statut)) &&
  !/refus/i.test(valueText(row.PID_reponse)) &&
  sumOf(lines, 'cnsCents') > 0;

/** Each refund strikes out a payment of its amount, the last one before it. */
function withoutRefunded(payments: readonly Payment[]): Payment[] {
  const left = [...payments];
  // The loop runs over a filtered copy, so cutting from `left` doesn't disturb it.
  for (const refund of payments.filter(({ cents }) => cents < 0)) {
    const same = left.filter(({ cents }) => cents === -refund.cents);
    // With 5000 on the 1st and the 10th and a refund of 5000 on the 12th, the payment of the 10th
    // goes. If none came before the refund, the first of that amount does. A refund that matches
    // no amount stays in the list and lowers the sum in matchPayments.
    const refunded = same.findLast(({ day }) => day <= refund.day) ?? same[0];
    if (refunded) for (const each of [refunded, refund]) left.splice(left.indexOf(each), 1);
  }
  return left;
}

/** Which payment was the patient's, and which the CNS's. */
function matchPayments(
  payments: readonly Payment[],
  { cnsAmount: cns, patientAmount: patient }: InvoiceShares,
  isClosed: boolean,
): { byPatient?: Payment; byCns?: Payment } {
  const unused = payments.filter((payment) => payment.cents > 0);
  // Takes the payment out of `unused`, so one payment doesn't match both shares here. A share of 0
  // takes none.
  const take = (amount: number): Payment | undefined => {
    const index = unused.findIndex((payment) => Math.abs(payment.cents - amount) <= TOLERANCE);
    return amount && index >= 0 ? unused.splice(index, 1)[0] : undefined;
  };
  // The patient's share is looked for first. When both shares are equal, the earlier payment in
  // the list is his.
  const byPatient = take(patient);
  const byCns = take(cns);
  const paid = payments.reduce((all, payment) => all + payment.cents, 0);
  // The tolerance grows with the number of payments, as each may be off by that much. Being closed
  // is enough, provided there is a payment.
  const isPaid = payments.length > 0 && (isClosed || paid >= cns + patient - TOLERANCE * payments.length);
  // Stands in for a share that found no payment. One payment of 5000 for shares of 4400 and 600
  // equals neither but reaches their sum, and is returned for both.
  const rest = isPaid ? (unused.at(-1) ?? lastPayment(payments)) : undefined;
  return { byPatient: byPatient ?? (patient ? rest : undefined), byCns: byCns ?? (cns ? rest : undefined) };
}

/** The day of a credit note whose remark names the invoice. */
function creditNoteDay(db: Database, row: StagedRow, number: string): string | null {
  // Searches the same patient's invoices. The remark is cut into words that keep "/" and "-", and
  // a whole word must equal the number, so "2019/12" isn't found in "2019/123".
  const notes = rowsOf(db, 'facture', 'PATIENT_ID_', row.PATIENT_ID_ ?? null).filter(
    (note) =>
      isTrueCell(note.NC) &&
      valueText(note.remarque)
        .split(/[^\p{L}\d/-]+/u)
        .includes(number),
  );
  return notes.map((note) => importDay(note.date_facture)).find(Boolean) ?? null;
}

/** When the invoice says it, else when the batch of reminders was printed that contains it. */
function reminder(db: Database, row: StagedRow, level: 1 | 2): string | null {
  // Needs both the printed mark and a readable date; with one of them missing, the batches are
  // searched.
  const own = isTrueCell(row[`imprime_${level}_rappel`]) ? importDay(row[`date_${level}_rappel`]) : null;
  if (own) return own;
  const day = importDay(row.date_facture) ?? '';
  const batches = db.all<StagedRow>`SELECT batch.* FROM own_nn_decomptes
    JOIN own_decomptes AS batch ON id_decompte = DECOMPTE_ID_ WHERE FACTURES_ID_ = ${row.id_facture}`;
  const days = batches.flatMap((batch) => {
    const isThird = isTrueCell(batch.cc_3eme_rappel);
    const isSecond = isTrueCell(batch.cc_2eme_rappel);
    // A batch for UCM or CMCM that doesn't also go to the patient is no reminder to him.
    const isForOthers =
      (isTrueCell(batch.cc_UCM) || isTrueCell(batch.cc_CMCM)) && !isTrueCell(batch.cc_patient);
    const printed = importDay(batch.date_creation);
    const isSent = /^imprim/i.test(valueText(batch.statut)) && !isForOthers;
    // The third mark outranks the second, and a batch with neither is a first reminder. One
    // printed before the invoice's day is passed over.
    return isSent && printed && printed >= day && (isThird ? 3 : isSecond ? 2 : 1) === level ? printed : [];
  });
  // Sorted as plain strings, so the days must be written year first for the earliest to win.
  return days.sort()[0] ?? null;
}

function otherPayer(
  row: StagedRow,
  lines: readonly Line[],
): { name: NonNullable<ImportInvoice['payer']>; accident?: InvoiceAccident } | null {
  // `every` is also true of an empty list, so an invoice without lines has no other payer.
  if (!isTrueCell(row.tierspayant) || lines.every(({ code }) => code.startsWith('ASS'))) return null;
  const number = accidentNumber(row.num_accidenttravail);
  // Any one of the three signs is enough, even if the others are blank. A missing date or number
  // is passed on as an empty string.
  if (isTrueCell(row.accidentravail) || /^U/i.test(number ?? '') || /^aaa$/i.test(valueText(row.type_at)))
    return {
      name: 'AAA',
      accident: { incidentDate: importDay(row.Date_accident_travail) ?? '', incidentNumber: number ?? '' },
    };
  // One code of "R" followed by nothing but digits, such as "R12", decides for the whole invoice.
  // linesOf has put the codes in capitals.
  return { name: lines.some(({ code }) => /^R\d+$/.test(code)) ? 'R' : 'Social' };
}

function bankAccount(row: StagedRow) {
  // Eight or eleven characters, the first six of them letters. The fields are swapped only if
  // `Nom` has this form and `Banque` doesn't; otherwise they stay as they are.
  const isBic = (text: string) => /^[A-Z]{6}[A-Z0-9]{2}([A-Z0-9]{3})?$/.test(text);
  const name = valueText(row.Nom);
  const bic = valueText(row.Banque).replace(/\s/g, '').toUpperCase();
  const iban = valueText(row.Numero).replace(/\s/g, '').toUpperCase();
  // Some practices have typed them into each other's field.
  return !isBic(bic) && isBic(name.toUpperCase())
    ? { name: valueText(row.Banque), bic: name.toUpperCase(), iban }
    : { name, bic, iban };
}
