/*
 * Turns one FACTURE row, with the visits, movements, PID rows and payments that hang on its key,
 * into an invoice ready to insert, or into a note that it was left out. The acts are gathered
 * first, since their sum may have to serve as the total; the total gives the shares, and the
 * shares decide what the payments have settled. PID rows make it a direct payment, split between
 * patient and CNS; without them the total goes through classicShares. Amounts are counted in cents
 * throughout.
 */
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { classicShares } from '#shared/billing/payments.ts';
import { importedDirectPayment, type SharedLine, shareActs } from '#shared/imports/direct-payment.ts';
import { importCents, importDay, numberValue, valueText } from '#shared/imports/values.ts';
import { euros } from '#shared/money.ts';
import type { Database } from '../../core/database.ts';
import { type ImportPayment, lastPayment, paidShare } from '../payments.ts';
import type { ImportInvoice, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { CNS_BANK, type DoctorTable, paymentMethods } from './layout.ts';
import { rowsOf } from './store.ts';

/**
 * The bank key stays with the amount because it later tells CNS money from the patient's and picks
 * the payment method.
 */
interface Payment extends ImportPayment {
  bank: string;
}

/** An invoice from the folder of the doctor who wrote it. */
export function medicusInvoice(db: Database, row: StagedRow): ImportInvoice | LeftOut {
  const { folder, FAC_CLE: key } = row;
  // The folder is compared too, so that FAC_CLE 1 of doc01 doesn't pick up the visits or payments
  // of FAC_CLE 1 in doc02.
  const rowsOfFolder = (table: DoctorTable, column: string, value: string | null | undefined) =>
    rowsOf(db, table, column, value ?? null).filter((each) => each.folder === folder);
  const number = valueText(row.FAC_SEQ) || valueText(key);
  const day = importDay(row.FAC_DAT);
  if (!key || !day) return { kind: 'left-out', because: 'undated', what: `Facture ${number}` };

  const direct = rowsOfFolder('pid', 'FAC_CLE', key);
  const visits = rowsOfFolder('visite', 'FAC_CLE', key);
  // Live visits give only their live movements. Deleted visits give all of theirs, deleted or not,
  // so that a cancelled invoice still shows what it held.
  const actsOf = (isDeleted: boolean) =>
    visits
      .filter((visit) => isDeletedRow(visit) === isDeleted)
      .flatMap((visit) => [
        ...lineOf(visit, 'VIS'),
        ...rowsOfFolder('mvt_div', 'VIS_CLE', visit.VIS_CLE)
          .filter((movement) => isDeleted || !isDeletedRow(movement))
          .flatMap((movement) => lineOf(movement, 'MVT', visit.VIS_DAT)),
      ]);
  const lineOf = (act: StagedRow, prefix: 'VIS' | 'MVT' | 'PID', visitDay?: string | null): SharedLine[] => {
    // The amount stands for the whole line: it isn't multiplied by the count, which becomes 1 when
    // it is zero or missing.
    const [code, amount] = [valueText(act.TARIF_CLE), importCents(act[`${prefix}_MNT`])];
    if (!code && !amount) return [];
    const [tariff] = rowsOfFolder('tarif', 'TARIF_CLE', act.TARIF_CLE);
    return [
      {
        ...blankCodeLine(String(numberValue(act[`${prefix}_NBR`]) || 1)),
        code: code.toUpperCase(),
        desc: valueText(tariff?.TARIF_DES),
        tarif: euros(amount),
        dateOfService: importDay(act[`${prefix}_DAT`]) ?? importDay(visitDay) ?? day,
        cents: amount,
        cnsCents: 0,
        patientCents: amount,
      },
    ];
  };

  const billed = actsOf(false);
  const isCancelled = !billed.length;
  const cancelled = isCancelled ? actsOf(true) : [];
  // The first list with acts wins, so the lines of PID itself serve only when the visits give
  // none.
  const acts = [billed, cancelled].find((list) => list.length) ?? direct.flatMap((act) => lineOf(act, 'PID'));
  const sum = acts.reduce((total, act) => total + act.cents, 0);
  // The written total goes before the sum unless it is zero or the invoice is cancelled: with
  // FAC_TOT 99 and one deleted visit of 25, the total is 2500.
  const total = (!isCancelled && importCents(row.FAC_TOT)) || sum;
  const isPid = direct.length > 0;
  const written = importCents(direct[0]?.FAC_PPERS);
  // A patient's part below zero or above the total counts as 0, which leaves the whole to the CNS.
  // With a total of 5000, a written 12 gives 1200 and 3800.
  const patientCents = !isPid ? total : written < 0 || written > total ? 0 : written;

  const pid = isPid
    ? importedDirectPayment(shareActs(acts, patientCents), {
        day,
        patientCents,
        cnsCents: total - patientCents,
      })
    : null;
  const shares = pid?.shares ?? classicShares(total);
  const payments = rowsOfFolder('payem', 'FAC_CLE', key).map(
    (payment): Payment => ({
      cents: importCents(payment.PAYEM_MNT),
      day: importDay(payment.PAYEM_VAL) ?? day,
      bank: valueText(payment.BQE_CLE).toUpperCase(),
    }),
  );
  // The invoice row stands before its PID rows, so a UUID of its own is the one kept as
  // medicus_uuid.
  const ids = [...new Set([row, ...direct].flatMap((each) => [each.RES_UUID, each.FAC_UUID, each.MVT_UUID]))]
    .map(valueText)
    .filter((id) => UUID.test(id));
  const insurer = valueText(row.CAISSE_CLE);
  const ofPatient = payments.filter(({ bank }) => bank !== CNS_BANK);
  const ofCns = payments.filter(({ bank }) => bank === CNS_BANK);
  const invoice = `Facture ${number} ${day}`;
  const byCns = paidShare(isPid ? ofCns : [], shares.cnsAmount, { invoice, isOnAccount: false });
  // Without PID rows, payments from the CNS count here as well. On account, 900 paid of 1500
  // lowers the patient's amount to 900 and adds a note.
  const byPatient = paidShare(isPid ? ofPatient : payments, shares.patientAmount, {
    invoice,
    isOnAccount: !isPid && !isCancelled,
  });
  return {
    kind: 'invoice',
    reference: `facture:${folder}:${key}`,
    at: `${day} 00:00:00`,
    number,
    cnsIds: ids,
    notes: isCancelled ? [] : [...byCns.notes, ...byPatient.notes],
    invoice: {
      createdAt: `${day} 00:00:00`,
      isPid: isPid ? 1 : 0,
      data: pid?.data ?? writeClassicData(acts),
      ...shares,
      patientAmount: byPatient.amount,
      paidByCnsAt: byCns.paidAt,
      paidByPatientAt: byPatient.paidAt,
      paymentMethod: byPatient.paidAt && (paymentMethods[lastPayment(ofPatient)?.bank ?? ''] ?? 'bank'),
      customInvoiceNumber: number,
      deletedAt: isCancelled ? `${day} 00:00:00` : null,
      details: JSON.stringify({
        source: 'medicus',
        medicus_facture_id: key,
        ...(ids.length && { medicus_uuid: ids[0] }),
        ...(insurer && { caisse_id: insurer }),
      }),
    },
  };
}

const UUID = /^[0-9a-f]{8}-?([0-9a-f]{4}-?){3}[0-9a-f]{12}$/i;

/**
 * A row without the mark gives NaN or 0 here and so counts as live.
 */
const isDeletedRow = ({ is_deleted }: StagedRow) => Number(is_deleted) === 1;
