/*
 * Prints an estimate on one of three forms: a request for authorisation, the CNS's own form, or a
 * version for the patient to sign. Each exported function describes its form by title, row grid,
 * columns and a `foot` callback, and hands that to `sheets`. There the act lines are cut into
 * pages, each cell is filled through its column's `show`, and `foot` adds what stands below the
 * grid. Positions are absolute millimetres, so row counts, row heights and the tops of the foot's
 * boxes depend on each other. Amounts are handled as `Cents`, where undefined means that there is
 * no tariff.
 */
import { isAccidentNumber, normalizeAccidentNumber } from '../billing/accident.ts';
import { type CnsCodeLine, totalOf } from '../billing/act-line.ts';
import { actNomenclatureTariff } from '../billing/estimates.ts';
import type { Pricing } from '../billing/pricing.ts';
import { dayOfMoment, printedDay } from '../dates.ts';
import { type Cents, cents, euros } from '../money.ts';
import { cnsActLabel } from './act-label.ts';
import { type CnsCode, cnsCodeImage } from './cns-code.ts';
import { estimateRemarks } from './estimate-remarks.ts';
import { fitted } from './fit.ts';
import { box, formBlockReceiver, formHead, formPage, row } from './form-page.ts';
import { type Html, html, type Printable } from './html.ts';
import { dataNotice } from './memoire-blocks.ts';
import { addressLines, joined, type PrintedDoctor, type PrintedPatient } from './people.ts';
import { countPages } from './print.ts';
import { type Signature, signatureSlot } from './signature.ts';

export interface EstimatePrint {
  estimate: {
    estimation_id: number;
    /**
     * Goes into the 2D code of the authorisation request; null becomes an empty id. The CNS
     * estimate takes `defaultFeeNoteUniqueId` instead.
     */
    estimation_uuid: string | null;
    invoice_created_at: string;
    invoice_remarks: string | null;
    /**
     * Null and 0 both mean that the estimate is for the CNS.
     */
    invoice_not_for_cns: number | null;
    invoice_devis_kind: string | null;
    invoice_prothese_provisoire: number;
    invoice_accident_number: string | null;
    invoice_accident_date: string | null;
  };
  /**
   * Their order sets the row numbers and the division into pages.
   */
  lines: readonly CnsCodeLine[];
  doctor: PrintedDoctor;
  patient: PrintedPatient;
  pricing: Pricing;
  signature: Signature | null;
  cnsSoftwareIdentifier: string;
  defaultFeeNoteUniqueId: string;
}

/**
 * The grid has to end where the foot begins: 14 rows of 6 mm from 99.5 reach 183.5, the top of
 * "Sous-total". The orthodontic 16 rows of 6.125 mm reach 197.5, the top of "Total".
 */
const dental = { title: 'Devis dentaire', form: 'DMDPRO01', rows: 14, rowHeight: 6 };
const orthodontic = {
  title: 'Devis pour traitement orthodontique',
  form: 'DMDORT01',
  rows: 16,
  rowHeight: 6.125,
};
/**
 * Any kind other than "ortho", null included, counts as dental. The constant itself is returned,
 * so callers may compare it by identity.
 */
const kindOf = ({ estimate }: EstimatePrint) =>
  estimate.invoice_devis_kind === 'ortho' ? orthodontic : dental;

/** The request to the CNS's medical control: form DMCMSS01, without amounts. */
export function authorisationRequest(print: EstimatePrint): Html[] {
  const { estimate } = print;
  const tick = html`<span class="choice"><span class="check">${estimate.invoice_prothese_provisoire ? 'X' : ''}</span>Prothèse provisoire</span>`;
  return sheets(print, {
    title: 'Demande d’autorisation au Contrôle médical de la sécurité sociale',
    numberLabel: 'N° demande',
    receiver: formBlockReceiver(['Contrôle médical de la sécurité sociale', 'Luxembourg']),
    code: { form: 'DMCMSS01', id: estimate.estimation_uuid ?? '', day: dayOf(print) },
    isCodeOnFirstPageOnly: true,
    rows: 19,
    rowHeight: 7,
    columns: [tooth(31), act(26, ''), label(print, 115), count(12)],
    // The data notice stands on each page, the tick box and the signature on the last. The 19 rows
    // of 7 mm end at 232.5, where the tick box starts.
    foot: ({ isLast }) => [
      isLast && [box([0, 232.5, 191, 10], { ...cell, lines: 'lrb' }, tick), remarksAndSignature(print)],
      box([-6, 0.5, 197, 0], {}, dataNotice()),
    ],
  });
}

/**
 * The estimate on the CNS's form, with fees and official tariffs: DMDPRO01, or DMDORT01 for orthodontics. The form has no
 * room for labels, but for acts without a code. An estimate that isn't for the CNS gets them all, in narrower columns
 * and without the 2D code.
 */
export function cnsEstimate(print: EstimatePrint): Html[] {
  const kind = kindOf(print);
  const isDental = kind === dental;
  // Decides three things together: the column widths, whether there is a label column, and whether
  // the 2D code is left out.
  const hasLabels = !!print.estimate.invoice_not_for_cns;
  // Without labels the widths add up to 184 mm. With them they come to 110, and the label column
  // takes the other 74.
  const [teeth, codes, counts, fees, tariffs] = hasLabels ? [20, 22, 15, 25, 28] : [39, 38, 25, 40, 42];
  // An orthodontic estimate names no teeth, which leaves that room to another column.
  const rest = isDental ? 0 : teeth;
  // An act's own date of service decides its tariff; a missing or empty one falls back to the day
  // of the estimate.
  const tariffOf = (line: CnsCodeLine) =>
    actNomenclatureTariff(line, print.pricing, line.dateOfService || dayOf(print));
  // The widths are those of the two amount columns, so that each sum stands under its column.
  const sums = (top: number, name: string, lines: readonly CnsCodeLine[]) =>
    sumRow(top, name, [
      [fees, inEuros(totalOf(lines))],
      [tariffs, inEuros(sumOf(lines, tariffOf))],
    ]);
  return sheets(print, {
    ...kind,
    numberLabel: 'N° devis',
    expiry: isDental ? 'Date d’expiration :' : '',
    code: hasLabels ? undefined : { form: kind.form, id: print.defaultFeeNoteUniqueId },
    columns: [
      ...(isDental ? [tooth(teeth)] : []),
      hasLabels ? act(codes) : column(codes + rest, 'Code acte', (line) => codeOf(line) || line.desc),
      count(counts, 'Nombre'),
      ...(hasLabels ? [label(print, 74 + rest)] : []),
      amount(fees, 'Honoraires', (line) => inEuros(cents(line.tarif))),
      amount(tariffs, html`Tarif de la nomenclature<sup>1</sup>`, (line) => inEuros(tariffOf(line))),
    ],
    // With 20 dental acts, page one closes with the subtotal of its 14. Page two shows the
    // subtotal of the other 6, the 14 carried over as "Report", and the total of all 20. The
    // orthodontic form has no room between grid and total, so its last page shows the total alone.
    foot: ({ isLast, lines, before }) =>
      isLast
        ? [
            isDental && [sums(183.5, 'Sous-total :', lines), sums(190.5, 'Report :', before)],
            sums(197.5, 'Total :', print.lines),
            remarksAndSignature(print),
          ]
        : sums(ROWS_TOP + kind.rows * kind.rowHeight, 'Sous-total :', lines),
  });
}

/** The estimate that the patient signs: what the nomenclature allows for each act, and what is asked beyond it. */
export function patientEstimate(print: EstimatePrint): Html[] {
  // Unlike the CNS form, this one takes the day of the estimate for every act, whatever its date
  // of service.
  const tariffOf = (line: CnsCodeLine) => actNomenclatureTariff(line, print.pricing, dayOf(print));
  // A fee of 80 € against a tariff of 62.50 € gives 17.50 €, and a fee below the tariff gives 0.
  // Without a tariff the excess is unknown too, which isn't the same as none.
  const excessOf = (line: CnsCodeLine) => {
    const tariff = tariffOf(line);
    return tariff === undefined ? undefined : Math.max(0, cents(line.tarif) - tariff);
  };
  // Columns and totals are both built from this list, so their order can't drift apart.
  const amounts = [
    ['Tarif', tariffOf],
    ['Dépassement', excessOf],
    ['Honoraires', (line: CnsCodeLine) => cents(line.tarif)],
  ] as const;
  // A zero is printed here, and the dash is kept for a missing tariff; `inEuros` leaves both
  // blank.
  const shown = (value: Cents | undefined) => (value === undefined ? '—' : `${euros(value)} €`);
  return sheets(print, {
    title: kindOf(print).title,
    numberLabel: 'N° devis',
    rows: 15,
    rowHeight: 7,
    columns: [
      tooth(18),
      act(22),
      label(print, 65),
      count(10),
      ...amounts.map(([title, of]) => amount(23, title, (line) => shown(of(line)))),
    ],
    // The boxes follow the 15 rows of 7 mm, which end at 204.5. The declaration ends at 242.5,
    // where the remarks begin.
    foot: ({ isLast }) =>
      isLast && [
        sumRow(
          204.5,
          'Total',
          amounts.map(([, of]) => [23, shown(sumOf(print.lines, of))]),
        ),
        row([0, 217.5, 25], { ...frame, lines: 'tl' }, [
          [126, 'Je déclare avoir été informé(e) des honoraires ci-dessus et accepter ce devis.'],
          [65, 'Date et signature du patient', { lines: 'tlr' }],
        ]),
        remarksAndSignature(print),
      ],
  });
}

/**
 * `show` is called for existing lines only; rows left over on a page stay blank.
 */
interface Column {
  width: number;
  title: Printable;
  align: 'left' | 'center' | 'right';
  show(line: CnsCodeLine): string;
}

/**
 * `sheets` doesn't check the measures: whoever changes `rows` or `rowHeight` must move the boxes
 * of `foot` as well.
 */
interface EstimateForm {
  title: string;
  numberLabel: string;
  expiry?: string;
  /** The patient by default. */
  receiver?: Html;
  code?: Pick<CnsCode, 'form' | 'id' | 'day'>;
  isCodeOnFirstPageOnly?: boolean;
  rows: number;
  rowHeight: number;
  /** After the row number; together 184 mm wide. */
  columns: readonly Column[];
  /**
   * `lines` are those of this page, `before` those of all earlier pages.
   */
  foot(page: { isLast: boolean; lines: readonly CnsCodeLine[]; before: readonly CnsCodeLine[] }): Printable;
}

/**
 * The bottom edge of the heading row, which starts at 92.5 and is 7 mm high.
 */
const ROWS_TOP = 99.5;
/**
 * Cells draw their right and bottom sides only, so neighbours don't double a line. The first cell
 * of a row adds the left side.
 */
const cell = { lines: 'rb', padding: '0 1mm', middle: true, style: 'font-size:9pt' };
const frame = { padding: '2mm', style: 'font-size:9pt;line-height:1.2' };

function sheets(print: EstimatePrint, form: EstimateForm): Html[] {
  const { estimate, doctor, patient } = print;
  const pages = countPages(print.lines.length, form.rows);
  // Made once, with the total number of pages, and used again on each page that shows it.
  const code =
    form.code &&
    cnsCodeImage({ ...form.code, software: print.cnsSoftwareIdentifier, doctor, patient, pages });
  const number = normalizeAccidentNumber(estimate.invoice_accident_number);
  // An invalid number is dropped, but the object is there in any case, so block E keeps its
  // accident lines, if need be blank.
  const accident = { number: isAccidentNumber(number) ? number : null, date: estimate.invoice_accident_date };
  const heading = { ...cell, padding: '0', style: 'font-size:8pt;font-weight:bold;text-align:center' };
  return Array.from({ length: pages }, (_, page) => {
    const before = print.lines.slice(0, page * form.rows);
    const lines = print.lines.slice(before.length, before.length + form.rows);
    // The full grid is drawn even on a page with few acts. Numbers run on from page to page: the
    // second dental page starts at 15.
    const rows = Array.from({ length: form.rows }, (_, index) =>
      row([0, ROWS_TOP + index * form.rowHeight, form.rowHeight], cell, [
        [
          7,
          String(before.length + index + 1).padStart(2, '0'),
          { lines: 'lrb', style: 'font-size:8pt;text-align:center' },
        ],
        ...form.columns.map(({ width, align, show }) => {
          // Leaves out the cell's padding and border. In a 6 mm row, 5.5 mm remain: one line at 9
          // pt, or two at 7.5 pt, since 2 × 7.5 × 0.353 is 5.3.
          const room = { width: width - 2.5, height: form.rowHeight - 0.5, size: 9, smallest: 6 };
          const line = lines[index];
          return [
            width,
            line && fitted(show(line), room),
            { style: `font-size:9pt;text-align:${align}` },
          ] as const;
        }),
      ]),
    );
    return formPage([
      formHead({
        ...{ doctor, patient, pages, accident, labelled: true },
        role: 'prestataire',
        page: page + 1,
        code: (page === 0 || !form.isCodeOnFirstPageOnly) && code,
        receiver: form.receiver ?? formBlockReceiver(addressLines(patient), 'Assuré'),
      }),
      box(
        [0, 72.5, 191, 13],
        { lines: 'lrb', middle: true, style: 'font-size:14pt;font-weight:bold;text-align:center' },
        form.title,
      ),
      row([0, 85.5, 7], { ...cell, padding: '0 2mm' }, [
        [58, `Date d’établissement : ${printedDay(estimate.invoice_created_at)}`, { lines: 'lrb' }],
        [58, form.expiry],
        [75, `${form.numberLabel} : ${String(estimate.estimation_id).padStart(10, '0')}`],
      ]),
      row([0, 92.5, 7], heading, [
        [7, '', { lines: 'lrb' }],
        ...form.columns.map(({ width, title }) => [width, title] as const),
      ]),
      rows,
      form.foot({ isLast: page === pages - 1, lines, before }),
    ]);
  });
}

const column = (
  width: number,
  title: Printable,
  show: Column['show'],
  align: Column['align'] = 'center',
): Column => ({ width, title, show, align });
const tooth = (width: number) =>
  column(width, 'Position dentaire', ({ dent, face }) => joined(' ', dent, face));
/**
 * The suffixes are run together, and `gap` parts them from the code: "X1" with "A" and "B" gives
 * "X1 AB", or "X1AB" with an empty gap.
 */
const codeOf = ({ code, suffixes }: CnsCodeLine, gap = ' ') => joined(gap, code, suffixes.join(''));
const act = (width: number, gap?: string) => column(width, 'Code acte', (line) => codeOf(line, gap));
/**
 * An act without a number counts as one.
 */
const count = (width: number, title = 'Nbre') => column(width, title, ({ number }) => number || '1');
const amount = (width: number, title: Printable, show: Column['show']) => column(width, title, show, 'right');
const label = ({ pricing }: EstimatePrint, width: number) =>
  column(width, 'Libellé', (line) => cnsActLabel(line, pricing.codes) || line.desc, 'left');

function sumRow(
  top: number,
  name: string,
  sums: readonly (readonly [width: number, amount: string])[],
): Printable {
  // Bold goes by the start of the name, so "Sous-total" and "Report" stay plain.
  const look = {
    ...cell,
    style: `font-size:9pt;text-align:right${name.startsWith('Total') ? ';font-weight:bold' : ''}`,
  };
  // The name takes what the sums leave of the form's 191 mm: 109 beside sums of 40 and 42.
  const rest = sums.reduce((room, [width]) => room - width, 191);
  return row([0, top, 7], look, [[rest, name, { lines: 'lrb' }], ...sums]);
}

function remarksAndSignature({ estimate, signature }: EstimatePrint): Printable {
  // The text was measured at this size and may hold line breaks, so the markup must set that size
  // and keep the breaks.
  const { text, size } = estimateRemarks(estimate.invoice_remarks);
  const remarks = html`<div style="font-size:${size}pt;white-space:pre-wrap;overflow-wrap:anywhere">${text}</div>`;
  return row([0, 242.5, 30], { ...frame, lines: 'tlb' }, [
    [126, html`<div>Remarque(s) :</div>${remarks}`],
    [
      65,
      ['Signature et cachet du prestataire', html`<div class="signed">${signatureSlot(signature)}</div>`],
      { lines: 'trbl' },
    ],
  ]);
}

const inEuros = (amount: Cents | undefined) => (amount ? `${euros(amount)} €` : '');
/**
 * A missing amount adds nothing, so one act without a tariff doesn't make the whole sum unknown.
 */
const sumOf = (lines: readonly CnsCodeLine[], of: (line: CnsCodeLine) => Cents | undefined): Cents =>
  lines.reduce((sum, line) => sum + (of(line) ?? 0), 0);
const dayOf = ({ estimate }: EstimatePrint) => dayOfMoment(estimate.invoice_created_at);
