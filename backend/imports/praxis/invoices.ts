/*
 * Builds an invoice from a Praxis invoice row and the acts and payments that carry its number. The
 * total is first split between the CNS and the patient, then each share is held against its
 * payments, and only then are method, reminders and billing data derived. Amounts are counted in
 * cents throughout.
 */
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { importedDirectPayment, shareActs } from '#shared/imports/direct-payment.ts';
import { importCents, importDay, numberValue, valueText } from '#shared/imports/values.ts';
import { type Cents, euros } from '#shared/money.ts';
import { type Database, sql } from '../../core/database.ts';
import { type ImportPayment, lastPayment, paidShare } from '../payments.ts';
import type { ImportInvoice, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { cnsIdColumns, paymentMethods } from './layout.ts';
import { rowsOf } from './store.ts';

interface Act extends CnsCodeLine {
  cents: Cents;
}
interface Payment extends ImportPayment {
  bank: string;
  isCns: boolean;
}

export function praxisInvoice(db: Database, row: StagedRow): ImportInvoice | LeftOut {
  const number = row.INVNUMBER!;
  const day = importDay(row.INVDATE);
  // This day also stands in for acts and payments that have none, so an invoice can't do without
  // it.
  if (!day) return { kind: 'left-out', because: 'undated', what: `Facture ${number}` };
  const acts = rowsOf(db, 'Acts', 'INVNUMBER', number).map((act, index) => actOf(act, index, number, day));
  const payments = rowsOf(db, 'Payment', 'INVNUMBER', number).map((payment) => paymentOf(payment, day));
  // An amount of zero counts as missing, and the acts are added up instead.
  const total = importCents(row.INVAMOUNT) || sumOf(acts);
  const [byCns, byPatient] = [payments.filter(({ isCns }) => isCns), payments.filter(({ isCns }) => !isCns)];
  const accidentDay = importDay(row.DATEACC);
  // The CNS has paid the doctor himself.
  const isPid = sumOf(byCns) > 0;
  // A payment by the CNS outweighs an accident date: the invoice is then a direct payment.
  const isAccident = !isPid && accidentDay !== null;
  // Of 100 € with 88 € from the CNS, 12 € are left to the patient. The cap keeps an overpayment
  // from making his share negative.
  const cnsAmount = isPid ? Math.min(sumOf(byCns), total) : isAccident ? total : 0;
  const patientAmount = total - cnsAmount;

  const written = { invoice: `Facture ${number} ${day}`, isOnAccount: !isPid };
  // After an accident, payments count whoever made them. Never on account, so the share stays
  // equal to `cnsAmount`, which is written below.
  const ofCns = paidShare(isAccident ? payments : byCns, cnsAmount, { ...written, isOnAccount: false });
  const ofPatient = paidShare(byPatient, patientAmount, written);
  // A share of nothing has no payment day, so a direct payment that the CNS covers in full takes
  // the day of the CNS.
  const paidByPatientAt = isPid && !patientAmount ? ofCns.paidAt : ofPatient.paidAt;
  const last = paidByPatientAt && lastPayment(byPatient);
  // Levels add up: 2 sets both reminders, 4 the tribunal as well, all with the same day.
  const level = isPid || isAccident ? 0 : (numberValue(row.RAPPEL) ?? 0);
  const reminded = `${importDay(row.RESERVE) ?? day} 00:00:00`;
  const cnsIds = cnsIdsOf(row);
  // A single identifier is taken as the memoire, whichever column it came from.
  const [simulation, memoire] = cnsIds.length > 1 ? cnsIds : ['', cnsIds[0]];
  return {
    kind: 'invoice',
    reference: `Invoice:${row.REFDOC ?? ''}:${number}`,
    at: `${day} 00:00:00`,
    number,
    cnsIds,
    payer: isAccident ? 'AAA' : null,
    notes: [...ofCns.notes, ...ofPatient.notes],
    bankAccount:
      last && methodOf(last) === 'bank' && last.bank ? { name: last.bank, iban: '', bic: '' } : null,
    invoice: {
      createdAt: `${day} 00:00:00`,
      isPid: isPid ? 1 : 0,
      data: isPid
        ? importedDirectPayment(shareActs(acts, patientAmount), {
            ...{ day, simulation, memoire, cnsCents: cnsAmount, patientCents: patientAmount },
          }).data
        : writeClassicData(
            acts,
            isAccident
              ? { incidentDate: accidentDay, incidentNumber: valueText(row.ACCNUMBER) || null }
              : undefined,
          ),
      patientAmount: ofPatient.amount,
      cnsAmount,
      totalAmount: total,
      paidByCnsAt: ofCns.paidAt,
      paidByPatientAt,
      paymentMethod: isAccident ? 'aaa' : last ? methodOf(last) : null,
      mailAt: isPid ? null : `${day} 00:00:00`,
      rappel1At: level >= 1 ? reminded : null,
      rappel2At: level >= 2 ? reminded : null,
      tribunalAt: level >= 4 ? reminded : null,
      customInvoiceNumber: number,
      details: JSON.stringify({ source: 'praxis', praxis_id: number }),
    },
  };
}

/** Where the CNS has paid these physicians most often. */
export const bankOfCns = (db: Database, physicians: readonly string[]): string | undefined =>
  db.value<string>`SELECT bank FROM own_cns_banks
    WHERE ${physicians.length ? sql`physician IN ${sql.list(physicians)}` : sql`1`}
    GROUP BY bank ORDER BY sum(payments) DESC LIMIT 1`;

/**
 * Refunds count as negative amounts, so a CNS payment that was wholly refunded no longer makes a
 * direct payment.
 */
const sumOf = (amounts: readonly { cents: Cents }[]): Cents =>
  amounts.reduce((sum, each) => sum + each.cents, 0);

/**
 * `cents` is the row's total as it stands, not multiplied by the quantity. The identifier counts
 * the rows, so it relies on their order staying the same.
 */
function actOf(row: StagedRow, index: number, invoice: string, day: string): Act {
  const quantity = numberValue(row.QTY) ?? 1;
  const amount = importCents(row.TOTAL);
  const code = valueText(row.TARIF);
  return {
    ...blankCodeLine(String(quantity > 0 ? quantity : 1)),
    // The same import gives the same invoice, so that it is known again.
    uuid: `praxis-${invoice}-${index + 1}`,
    code,
    desc: valueText(row.DESC) || code,
    tarif: euros(amount),
    dateOfService: importDay(row.FIRSTDATE) ?? day,
    cents: amount,
  };
}

/**
 * In upper case, to match the keys of `paymentMethods`. The mode steps in only where the bank is
 * blank.
 */
function paymentOf(row: StagedRow, invoiced: string): Payment {
  const bank = valueText(row.PAYBANK).toUpperCase() || valueText(row.PAYMODE).toUpperCase();
  const isCns = valueText(row.REL).toUpperCase() === 'PID';
  return { cents: importCents(row.PAYAMOUNT), day: importDay(row.PAYDATE) ?? invoiced, bank, isCns };
}

/**
 * Whatever isn't listed counts as a bank, even a blank, so a bank account also needs a name.
 */
const methodOf = ({ bank }: Payment): string => paymentMethods[bank] ?? 'bank';

/**
 * Blanks are dropped, so that the count tells whether both identifiers are there.
 */
const cnsIdsOf = (row: StagedRow): string[] =>
  cnsIdColumns.map((column) => valueText(row[column])).filter(Boolean);
