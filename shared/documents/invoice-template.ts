/*
 * Turns an invoice into the values that a stored template's placeholders stand for, and fills the
 * template with them. `invoiceTemplateSheet` gathers people, amounts, dates, act rows and the
 * tooth grid into one object, fills the reminder letter with it, and then hands letter and values
 * to `flowingTemplate`. The act rows differ between classic invoices and direct payments. Amounts
 * are reckoned in cents and become text only when they are put into the object.
 */
import { toCurrency } from 'n2words/fr-FR';
import { type CnsCodeLine, totalOf } from '../billing/act-line.ts';
import { readInvoiceData } from '../billing/invoices/invoice-data.ts';
import { invoiceNumber } from '../billing/invoices/invoice-number.ts';
import { defaultReminderLetterText, justiceOfPeaceFor } from '../billing/invoices/reminders.ts';
import { findCountry, formatPostalCode } from '../countries.ts';
import { localDay, printedDay, printedShortDay } from '../dates.ts';
import { cents, euros } from '../money.ts';
import { dentalChartToothOrder } from '../teeth.ts';
import { formatTariffText } from './act-label.ts';
import { fill } from './fill.ts';
import { type Html, html, lines, type Printable, raw } from './html.ts';
import { bankDetails, isUninsuredCare } from './invoice-texts.ts';
import { patientIdentifier } from './pages/values.ts';
import { formatProviderCode, fullName, joined, practiceLines } from './people.ts';
import { insuranceOf, plainCodeImage, receiptOf, stillDue } from './plain-invoice.ts';
import { hasLabel, type InvoicePrint } from './printed-invoice.ts';
import { richText } from './rich-text.ts';
import { signatureSlot } from './signature.ts';
import { flowingTemplate } from './template-sheet.ts';

/** The act rows that the classic and the direct-payment template have. */
export const TEMPLATE_ROWS = 10;

/** Fills one of the practice's stored templates with an invoice: a reminder, the dental memoire, or its own layout. */
export function invoiceTemplateSheet(template: string, print: InvoicePrint): Html {
  // Both kinds name their cells "row1…" and so on, but with different endings, so a template has
  // to suit the kind of invoice.
  const acts = print.invoice.is_pid ? directPaymentRows(print) : classicRows(print);
  // The code image is made only for a template that holds `{qrCode}`.
  const values = {
    ...people(print),
    ...amounts(print),
    ...dates(print),
    ...acts,
    ...toothGrid(template, print.lines),
    qrCode: template.includes('{qrCode}') && plainCodeImage(print),
  };
  // The letter has placeholders of its own and must be filled before it goes into the template:
  // `fill` makes a single pass and doesn't look into the values it inserts. A letter text of
  // blanks only counts as missing and gives way to the default.
  const letter = fill(richText(print.settings.rappel1Text?.trim() || defaultReminderLetterText), values);
  const worded = isUninsuredCare(print)
    ? invoiceWords.reduce((text, [feeNote, invoice]) => text.replace(feeNote, invoice), template)
    : template;
  return flowingTemplate(worded, patientIdentifier(print.patient)[0], { ...values, rappel1Text: letter });
}

/** The letters are written for fee notes. */
const invoiceWords = [
  ['<th>Mémoire</th>', '<th>Facture</th>'],
  ['le mémoire ci-dessus reste impayé', 'la facture ci-dessus reste impayée'],
  ["pour le mémoire d'honoraire N°", 'pour la facture N°'],
  [
    'impayé malgré deux rappels. Une copie du mémoire',
    'impayée malgré deux rappels. Une copie de la facture',
  ],
] as const;

/**
 * The receiver is whom the paper is sent to, the debtor who is named as owing the money; their
 * address lines can differ. The patient is named beside the debtor only if somebody else owes, and
 * the court is chosen once by the patient's address and once by the debtor's. The accident label
 * is fixed markup, while the number and date go through `html`.
 */
function people(print: InvoicePrint) {
  const { doctor, patient, debtor, accident } = print;
  const providerCode = formatProviderCode(doctor.code_prestataire);
  return {
    recipientAddress: lines(joined('\n', ...print.receiver)),
    signature: signatureSlot(print.settings.signature),
    bankDetails: bankDetails(print),
    doctorName: joined(' ', doctor.title, doctor.name, doctor.surname),
    doctorDetails: richText(doctor.details),
    doctorAddress: doctor.address?.trim() || joined(', ', ...practiceLines(doctor)),
    doctorLocalite: doctor.localite,
    doctorCodePostal: doctor.codePostal,
    doctorNumeroRue: doctor.numeroRue,
    doctorRue: doctor.rue,
    codeMedecin: providerCode,
    codeMedecine: providerCode,
    patientMatricule: patientIdentifier(patient)[1],
    patientInsurance: insuranceOf(print),
    patientTitle: patient.title,
    patientName: patient.name,
    patientSurname: patient.surname?.toUpperCase(),
    patientMaidenName: patient.maiden_name?.toUpperCase(),
    patientAddress: joined(', ', patient.house_number, patient.address),
    patientPostalCode: patient.postal_code && formatPostalCode(patient.country, patient.postal_code),
    patientCity: patient.city,
    patientCountry: findCountry(patient.country)?.nameFr ?? patient.country,
    jugeDePaix: justiceOfPeaceFor(patient.postal_code, patient.country),
    debtor: lines(joined('\n', ...debtor.lines)),
    debtorCourt: justiceOfPeaceFor(debtor.resident.postal_code, debtor.resident.country),
    debtorPatient: !debtor.isPatient && ` (patient : ${fullName(patient)})`,
    accidentText: accident && raw('№&nbsp;Accident&nbsp;:<br>Date&nbsp;Accident&nbsp;:<br>'),
    accidentData: accident && html`${accident.number}<br>${printedDay(accident.date)}<br>`,
  };
}

/**
 * A receipt brings the amount due down to 0. If 11,10 of 21,10 is due and 5,00 of a child invoice
 * of 8,00, a court paper totals 11,10 + 5,00 = 16,10, and other papers 21,10 + 8,00 = 29,10.
 */
function amounts(print: InvoicePrint) {
  const { invoice, payment, totalResult, choice, settings, doctor } = print;
  const { child } = choice;
  const due = receiptOf(print) ? 0 : payment.aPayer;
  // A court is asked only for what is still owed.
  const total =
    choice.paper === 'tribunal'
      ? due + stillDue(child)
      : invoice.total_amount + (child?.invoice_total_amount ?? 0);
  // The total in words is made from a text with a decimal point, not the comma that is printed. An
  // advance of 0 gives false and prints nothing. A child invoice gets a row with its total, the
  // part already paid (total less what is due) and the rest; only reminders add a row that sums up
  // both debts.
  return {
    invoiceId: print.number,
    memoireId: print.number,
    bankRef: print.transferReference,
    idMemoireHonoraire: totalResult?.idMemoireHonoraire,
    total: euros(total),
    totalInWords: toCurrency(euros(total, '.')),
    invoiceTotal: euros(invoice.total_amount),
    totalCalculated: euros(totalOf(print.lines)),
    payerAmount: euros(due),
    acompteAmount: payment.acompte > 0 && euros(payment.acompte),
    totalCNSAmount: formatTariffText(totalResult?.totalPartStatutaire),
    totalClientAmount: formatTariffText(totalResult?.totalParticipationPersonelle),
    reportAmount: '',
    sousTotalAmount: '',
    rappelInvoice: child && [
      html`<tr><td>${invoiceNumber(child, settings.invoiceNumberFormat, doctor)}</td>
<td>${readInvoiceData(child.invoice_data)?.lines[0]?.desc}</td><td>${dotted(child.invoice_created_at)}</td>
${[child.invoice_total_amount, child.invoice_total_amount - stillDue(child), stillDue(child)].map((amount) => html`<td class="amount">${euros(amount)}</td>`)}</tr>`,
      choice.paper?.startsWith('rappel') &&
        html`<tr><td colspan="5"><strong>Total à payer</strong></td><td class="amount"><strong>${euros(due + stillDue(child))}</strong></td></tr>`,
    ],
  };
}

/**
 * Changes the slashes of a short date to dots: 05/03/26 becomes 05.03.26.
 */
const dotted = (day: string | null | undefined) => printedShortDay(day).replaceAll('/', '.');

function dates(print: InvoicePrint) {
  const { invoice } = print;
  const today = localDay();
  // For a direct payment, the day the patient paid; for a classic invoice, the day of its receipt,
  // if there is one.
  const paidDate = dotted(invoice.is_pid ? invoice.paid_by_patient_at : receiptOf(print)?.day);
  // A reminder without a stored date takes today's, as when it is printed for the first time.
  // "Pour acquit" is written for classic invoices only.
  return {
    currentDate: dotted(today),
    memoireDate: dotted(invoice.created_at),
    rappel1At: dotted(invoice.rappel1_at ?? today),
    rappel2At: dotted(invoice.rappel2_at ?? today),
    paidDate,
    paidAt: paidDate && !invoice.is_pid && `Pour acquit, le ${paidDate}`,
    dateEtablissementMemoireHonoraire: dotted(print.totalResult?.dateEtablissementMemoireHonoraire),
    dateDentTitle: print.lines.some(({ dent }) => dent) ? 'Date / Dent' : 'Date',
  };
}

type Values = Record<string, Printable>;

/** The placeholders "row1Code" to "row10Code" and their like. Rows without an act are empty. */
function rowValues(
  acts: readonly CnsCodeLine[],
  cells: Record<string, (line: CnsCodeLine) => Printable>,
): Values {
  // At least ten rows, even for three acts: `fill` leaves a placeholder that it doesn't know
  // standing in the text, so rows 4 to 10 need their names too, with an empty value. Twelve acts
  // give rows 1 to 12.
  const rows = Array.from({ length: Math.max(TEMPLATE_ROWS, acts.length) }, (_, row) =>
    Object.entries(cells).map(([name, cell]) => [`row${row + 1}${name}`, acts[row] && cell(acts[row])]),
  );
  return Object.fromEntries(rows.flat());
}

/**
 * An act without a date of its own takes the fallback, and the time follows if there is one.
 */
const dayOf = (line: CnsCodeLine, fallback: string) =>
  joined(' ', dotted(line.dateOfService || fallback), line.timeOfService);
/**
 * The non-breaking spaces keep the tooth and its label together on one line.
 */
const toothOf = ({ dent, face }: CnsCodeLine) => dent && `\u00a0/\u00a0Dent\u00a0${dent}${face}`;
/**
 * The code C1 with the suffixes A and B reads "C1 / A B".
 */
const codeOf = ({ code, suffixes }: CnsCodeLine) => joined(' / ', code, joined(' ', ...suffixes));

/**
 * Classic templates have no place for an eleventh act. `buildInvoiceDocument` therefore checks the
 * number of lines before it uses a template for an invoice or a copy.
 */
const classicRows = ({ lines, invoice, settings }: InvoicePrint): Values =>
  rowValues(lines, {
    H: () => 'A',
    Med: () => '',
    MedPres: () => '',
    Time: (line) => dayOf(line, invoice.created_at),
    Dent: toothOf,
    // The label shares the cell with the code, unlike in a direct payment, where it has its own.
    Code: (line) => joined(' / ', codeOf(line), hasLabel(line, settings) ? line.desc : ''),
    // A line without a number stands for one act.
    Nbr: (line) => line.number || '1',
    Montant: (line) => formatTariffText(line.tarif),
  });

/**
 * Fills the ten rows of the template and builds table rows for the acts beyond them, so a direct
 * payment may have any number of lines.
 */
function directPaymentRows({ lines, invoice, settings, totalResult }: InvoicePrint): Values {
  const values = rowValues(lines, {
    // Acts without a date take that of the stored totals, and if this is missing too, the day the
    // invoice was created.
    Date: (line) => dayOf(line, totalResult?.dateEtablissementMemoireHonoraire ?? invoice.created_at),
    Dent: toothOf,
    Code: codeOf,
    CodeDesc: (line) => hasLabel(line, settings) && line.desc,
    Nbr: (line) => line.number,
    Euro: () => '€',
    CNSAmount: (line) => formatTariffText(line.partStatutaire),
    ClientAmount: (line) => formatTariffText(line.participationPersonelle),
  });
  // `rowValues` has already made the cells of these acts. With twelve lines, two are left: index 0
  // reads the cells of row 11, and index 1 those of row 12.
  const more = lines.slice(TEMPLATE_ROWS).map((_, index) => {
    const cell = (name: string) => values[`row${TEMPLATE_ROWS + index + 1}${name}`];
    return html`<tr><td class="date">${cell('Date')}${cell('Dent')}</td><td class="codeCNS">${cell('Code')}</td>
<td class="codeCNSDesc">${cell('CodeDesc')}</td><td class="alignRight">${cell('Nbr')}</td>
<td class="montant">${cell('CNSAmount')}</td><td class="euro">€</td>
<td class="montant">${cell('ClientAmount')}</td><td class="euro">€</td></tr>`;
  });
  // The extra rows go in where the template has `{breakAndMoreRows}`; with ten acts or fewer the
  // list is empty and prints nothing.
  return { ...values, breakAndMoreRows: more };
}

/** The codes on each tooth, and the count and fees of each prosthesis code that the template names. */
function toothGrid(template: string, acts: readonly CnsCodeLine[]): Values {
  // Adds whole cents, which avoids rounding errors, and writes the sum with a decimal point.
  const sumOf = (found: CnsCodeLine[]) =>
    euros(
      found.reduce((sum, { tarif }) => sum + cents(tarif), 0),
      '.',
    );
  const values: Values = {};
  // The template decides what is looked up. `{row2code11}` asks for the second act on tooth 11,
  // counted in the order of the lines.
  for (const [, row, tooth] of template.matchAll(/\{row(\d+)code(\d\d)\}/g)) {
    // A number that is no tooth of the chart gets no value, so its placeholder is left alone.
    if (!dentalChartToothOrder.includes(Number(tooth))) continue;
    // Rows count from 1 and the list from 0. If the tooth has fewer acts, the value is undefined
    // and the cell stays empty.
    values[`row${row}code${tooth}`] = acts.filter(({ dent }) => dent === tooth)[Number(row) - 1]?.code;
  }
  // `{DA10Nbr}` and `{DA10Honoraires}` both lead to the code DA10. A template with both sets the
  // same two values twice, which changes nothing.
  for (const [, named] of template.matchAll(/\{(D[AB]\d+)(?:Nbr|Honoraires)\}/g)) {
    const found = acts.filter(({ code }) => code === named);
    // A code that wasn't billed leaves both its cells empty instead of showing a zero.
    values[`${named}Nbr`] = found.length || '';
    values[`${named}Honoraires`] = found.length > 0 && sumOf(found);
  }
  // `TotalA` sums the fees of all acts whose code starts with DA, and `TotalB` those with DB,
  // whether or not the template names the single codes.
  for (const letter of 'AB')
    values[`Total${letter}`] = sumOf(acts.filter(({ code }) => code.startsWith(`D${letter}`)));
  return values;
}
