/*
 * Lays out prescriptions as printable sheets: medicines and texts on the CNS's form, lab tests on
 * the same form with other columns, and lab requests written as text on the practice's own sheet
 * or template. Stored rows are first turned into a head and a content, then rendered. Texts have
 * their tokens filled before they are spread over pages, since the filled text decides how many
 * lines are needed. Positions and sizes are in millimetres, and the page limits in the paginator
 * have to agree with the boxes drawn here.
 */
import { box, formHead, formPage, row } from '../documents/form-page.ts';
import { html, type Printable } from '../documents/html.ts';
import { band } from '../documents/pages/cns-certificate.ts';
import type { PageContext } from '../documents/pages/context.ts';
import { type Act, actCell, actPages, prescriptionSheets } from '../documents/pages/prescription-form.ts';
import { accidentOf, dateText } from '../documents/pages/values.ts';
import { joined } from '../documents/people.ts';
import type { PrintedDocument } from '../documents/print.ts';
import { signatureSlot } from '../documents/signature.ts';
import { templateSheet } from '../documents/template-sheet.ts';
import type { MedicationBlock } from '../records/chronic-lists.ts';
import { recordKinds } from '../records/kinds.ts';
import { fillPrescriptionFreeText } from './free-text.ts';
import { paginateTextLines } from './paginate.ts';
import {
  blockOf,
  headOf,
  type MedicationGroup,
  namedBlocks,
  type Particular,
  type PrescriptionHead,
  type TextEntry,
  withLineBreaks,
} from './prescription.ts';

/** Medicines, free text, or both. */
export interface PrescriptionContent {
  blocks: readonly MedicationBlock[];
  text: string;
}

/** One entry for each medicine, then one for each line of the text. A letter prints the same entries. */
export const prescriptionEntries = ({ blocks, text }: PrescriptionContent): string[] =>
  [
    ...namedBlocks(blocks).map(({ line1, line2 }) => `${line1}\n${line2 ?? ''}\n`),
    ...(text.trim() ? text.trimEnd().split('\n') : []),
  ].map(withLineBreaks);

/** The CNS's form for medicines and texts. `id` is that of the medicines' row, or else of the text's. A blank form has none. */
export function renderPrescription(
  id: number | null,
  head: PrescriptionHead,
  content: PrescriptionContent,
  context: PageContext,
): PrintedDocument {
  // Filling comes before paging: a token such as {currentProblems} can grow into several lines,
  // and pages measured with the bare token would overflow.
  const entries = prescriptionEntries(content).map((entry) => fillPrescriptionFreeText(entry, context));
  // A blank form has no entries and so no pages. The default for `first` still gives it one sheet
  // with an empty text box.
  const [first = [], ...following] = paginateTextLines(entries);
  // One medicine is enough to make it a medicines form, even with a text attached. This title
  // names the document, while the one in `form` below is printed as the form's heading.
  const { formCode, title } = recordKinds[content.blocks.length ? 'medications' : 'prescriptions'];
  const form = {
    ...head,
    formCode,
    number: id === null ? '' : `TE${context.originalId ?? id}`,
    title: 'Médicaments, aliments médicaux et dispositifs médicaux',
  };
  // Only the first sheet has the line of tick boxes, from 92.5 to 99.5 mm, so its text starts
  // right below, at 99.5. The next sheets start at 6. That leaves 147 mm and 240.5 mm of height,
  // for the paginator's 44 and 73 lines.
  const pages = [
    [particularsLine(head.particularites), textBlock(99.5, first), deliveriesTable(99.5)],
    ...following.map((page) => [textBlock(6, page), deliveriesTable(6)]),
  ];
  return { title, sheets: prescriptionSheets(context, form, pages) };
}

/** The CNS's form for lab tests. A test without a code isn't printed. */
export function renderLabPrescription(
  id: number,
  head: PrescriptionHead,
  tests: readonly Act[],
  context: PageContext,
): PrintedDocument {
  const { formCode, title } = recordKinds.analyses;
  const number = `AN${context.originalId ?? id}`;
  const form = { ...head, formCode, number, title: 'Analyses médicales et de biologie clinique' };
  // Tests without a code are dropped before paging, so they take no room and can't cause an extra
  // sheet.
  return { title, sheets: prescriptionSheets(context, form, actPages(tests.filter(({ code }) => code))) };
}

/**
 * The box ends at 246.5 mm wherever it starts. `pre-wrap` keeps the line breaks inside an entry. A
 * medicine's entry ends with a break of its own, so joining leaves an empty line after it, which
 * the paginator has counted.
 */
const textBlock = (top: number, entries: readonly string[]) =>
  box(
    [0, top, 116, 246.5 - top],
    { ...actCell, style: 'font-size:9pt;white-space:pre-wrap' },
    entries.join('\n'),
  );

/**
 * The boxes are printed in the order of these keys. The type demands a label for each particular.
 */
export const particularLabels: Record<Particular, string> = {
  urgence: 'URGENCE',
  nuit: 'NUIT / NOCTU',
  trousse: 'POUR TROUSSE',
  preventif: 'PREVENTIF',
};

const particularsLine = (ticked: readonly string[]) =>
  row([0, 92.5, 7], actCell, [
    [
      159,
      Object.entries(particularLabels).map(
        ([key, label]) =>
          html`<span style="margin-right:13mm">${ticked.includes(key) ? '☒' : '☐'} ${label}</span>`,
      ),
    ],
    [32, 'Heure :'],
  ]);

const deliveryRows = ['Qté. tot.', 'Dél.1', 'Dél.2', 'Dél.3', 'Dél.4', 'Dél.5', 'Dél.6', 'Dél.7'];

/** For the pharmacy to fill in. */
function deliveriesTable(top: number): Printable {
  const look = { lines: 'rb', middle: true, style: 'font-size:8pt;text-align:center' };
  // The header has eight texts and the other rows two. The remaining columns read undefined and
  // stay empty for handwriting.
  const rows = [
    ['Date', 'P.ord.', '1', '2', '3', '4', '5', '6'],
    ...deliveryRows.map((label) => ['', label]),
  ];
  // The widths add up to 75 mm. From 116 mm, where the text box ends, they reach 191 mm, the same
  // right edge as the line of tick boxes. Nine rows of 7 mm make the table 63 mm high.
  const widths = [17, 10, 8, 8, 8, 8, 8, 8];
  return rows.map((texts, at) =>
    row(
      [116, top + 7 * at, 7],
      look,
      widths.map((width, column) => [width, texts[column]]),
    ),
  );
}

/** A lab request that was written as text goes on the practice's own sheet, which has no 2D code, or its own template. */
export function renderPracticeSheet(
  head: PrescriptionHead,
  text: string,
  context: PageContext,
): PrintedDocument {
  const { doctor, patient, signature, requestTemplate } = context;
  const { title } = recordKinds.analyses;
  const filled = fillPrescriptionFreeText(text, context);
  // With a template, the whole text goes on one sheet without paging. The remarks follow it after
  // an empty line, as this path has no cell for them.
  if (requestTemplate) {
    const words = [withLineBreaks(filled).trimEnd(), head.remarques].filter(Boolean).join('\n\n');
    const content = html`<div style="white-space:pre-wrap;overflow-wrap:anywhere">${words}</div>`;
    return { title, sheets: [templateSheet(requestTemplate, { ...head, text: content }, context)] };
  }
  const entries = prescriptionEntries({ blocks: [], text: filled });
  // The limits are the same for the first and the next sheets, because each one repeats the head,
  // the title and the signature row.
  const pages = paginateTextLines(entries, { first: 48, next: 48, width: 186, characters: 103 });
  const cell = { padding: '2mm', style: 'font-size:9pt;white-space:pre-wrap;overflow:hidden' };
  const dates = joined(
    '\n',
    `Date : ${dateText(head.created_at)}`,
    head.valid_until && `Valable jusqu’au : ${dateText(head.valid_until)}`,
    head.remarques,
  );
  // An empty text still gives one sheet. `length` is that of the array being mapped, fallback
  // included, so such a sheet counts as page 1 of 1.
  const sheets = (pages.length ? pages : [[]]).map((lines, page, { length }) =>
    formPage([
      formHead({
        ...{ doctor, patient, labelled: true },
        role: 'médecin',
        page: page + 1,
        pages: length,
        accident: accidentOf(head),
      }),
      band(
        72.5,
        13,
        { middle: true, style: 'font-size:14pt;font-weight:bold;text-align:center' },
        'Ordonnance médicale',
      ),
      band(85.5, 161, cell, lines.join('\n')),
      row([0, 246.5, 37], { ...cell, lines: 'rb' }, [
        [126, dates, { lines: 'lrb' }],
        [
          65,
          html`<div class="signed"><p>Signature et cachet du médecin</p>${signatureSlot(signature)}</div>`,
        ],
      ]),
    ]),
  );
  return { title, sheets };
}

/** A stored prescription of medicines, as it was first printed. */
export const renderMedicationsPrescription = (
  group: MedicationGroup,
  context: PageContext,
): PrintedDocument => renderPrescription(group.id, headOf(group), contentOf(group), context);

/**
 * The attached text's lines are joined here and split again into entries later. Without an
 * attached text, only the medicines are printed.
 */
export const contentOf = ({ items, attachedText }: MedicationGroup): PrescriptionContent => ({
  blocks: items.map((item) => blockOf(item)),
  text: attachedText?.list.join('\n') ?? '',
});

export function renderTextPrescription(entry: TextEntry, context: PageContext): PrintedDocument {
  const text = entry.list.join('\n');
  // A lab request has no CNS form when it was written as text. Any other text uses the form for
  // medicines with no blocks, which also selects the form code for texts.
  return entry.is_analys
    ? renderPracticeSheet(headOf(entry), text, context)
    : renderPrescription(entry.id, headOf(entry), { blocks: [], text }, context);
}
