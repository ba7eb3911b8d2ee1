/*
 * Draws CNS prescriptions: a header, a frame for the acts and a footer on each sheet.
 * `prescriptionSheets` takes acts that are already placed and decides from the style which sheets
 * get the full header, the remarks and the signature. `actPages` is one way to prepare those acts,
 * and it shares `actsTop` with the sheets so that acts start where the frame does. Positions are
 * millimetres from the top of the form, and the rows are 191 mm wide.
 */
import { cnsCodeImage } from '../cns-code.ts';
import { clipped, fit } from '../fit.ts';
import { box, formHead, formPage, type Look, row } from '../form-page.ts';
import { type Html, html, lines, type Printable } from '../html.ts';
import { signatureSlot } from '../signature.ts';
import { addressesOf, band, dataProtection } from './cns-certificate.ts';
import type { PageContext } from './context.ts';
import { accidentOf, dateText, dayOf } from './values.ts';

export interface PrescriptionForm {
  formCode: string;
  /** Follows "Ordonnance médicale : ". */
  title: string;
  /** The kind's prefix and the row's id, such as "TE12". Empty on a blank form and in a preview. */
  number: string;
  created_at: string | null;
  valid_until?: string | null;
  incident_date?: string | null;
  incident_number?: string | null;
  remarques?: string | null;
  /**
   * By default only the first sheet has the full header; "repeated" gives it to all. A "request" bears its title alone,
   * has no expiry, and has its remarks and signature on the last sheet.
   */
  style?: 'repeated' | 'request';
}

/** Millimetres from the top of the form to its acts, on the first page and on the following ones. */
export const actsTop = (page: number): number => (page === 0 ? 92.5 : 6);
/**
 * The footer starts here: 30 mm of remarks and signature, then the data protection band from 276.5
 * mm.
 */
const ACTS_BOTTOM = 246.5;

/** A CNS prescription, one sheet for the acts of each page. */
export function prescriptionSheets(
  context: PageContext,
  form: PrescriptionForm,
  pages: readonly Printable[],
): Html[] {
  // Padded to ten characters, so "KI12" becomes "000000KI12". An empty number stays empty instead
  // of turning into ten zeros.
  const number = `N° d’ordonnance : ${form.number ? form.number.padStart(10, '0') : ''}`;
  const { style, remarques } = form;
  // Without acts there is still one sheet, with an empty frame.
  return (pages.length ? pages : [null]).map((acts, page, { length: count }) => {
    const hasHeader = page === 0 || style === 'repeated';
    const top = actsTop(hasHeader ? 0 : page);
    // Over three sheets, the default style prints its remarks on the first and a signature on
    // each. A "request" prints both on the third alone, and "repeated" prints both on all three.
    const hasRemarks = style === 'request' ? page === count - 1 : hasHeader;
    return formPage([
      hasHeader ? fullHeader(context, form, number, page, count) : nextHeader(context, number, page, count),
      band(top, ACTS_BOTTOM - top, {}, null),
      acts,
      footer(context, (hasRemarks && remarques) || '', hasRemarks || style !== 'request'),
    ]);
  });
}

/** The look of a cell among the acts. */
export const actCell: Look = { lines: 'rb', padding: '1.9mm 1.5mm 0', style: 'font-size:9pt' };
const headerCell: Look = { lines: 'rb', padding: '0 1.5mm', middle: true, style: 'font-size:9pt' };

function fullHeader(
  context: PageContext,
  form: PrescriptionForm,
  number: string,
  page: number,
  pages: number,
): Printable {
  const isRequest = form.style === 'request';
  const { doctor, patient, cnsSoftwareIdentifier: software = '' } = context;
  const day = dayOf(form.created_at) || undefined;
  const code = cnsCodeImage({ form: form.formCode, software, doctor, patient, pages, day });
  // Stops the printing rather than giving out a prescription without its code.
  if (!code) throw new Error(`${form.formCode}: the 2D code could not be drawn`);
  return [
    formHead({
      ...{ doctor, patient, pages, code, labelled: true },
      role: 'prestataire prescripteur',
      page: page + 1,
      accident: accidentOf(form),
    }),
    band(
      72.5,
      13,
      { middle: true, padding: '0 3mm', style: 'font-size:14pt;font-weight:bold;text-align:center' },
      isRequest ? form.title : `Ordonnance médicale : ${form.title}`,
    ),
    row([0, 85.5, 7], headerCell, [
      [58, `Date d’établissement : ${dateText(form.created_at)}`, { lines: 'lrb' }],
      [58, !isRequest && `Date d’expiration : ${dateText(form.valid_until)}`],
      [75, number],
    ]),
  ];
}

/**
 * A patient without a matricule is identified by the birth date on the following sheets.
 */
const nextHeader = ({ patient }: PageContext, number: string, page: number, pages: number) =>
  row([0, 0, 6], { ...headerCell, lines: 'tlb' }, [
    [83, number],
    [
      83,
      patient.no_matricule
        ? `Date: ${dateText(patient.birth_date)}`
        : `Matricule : ${patient.matricule ?? ''}`,
    ],
    [25, `Page ${page + 1}/${pages}`, { lines: 'trbl', style: 'font-size:9pt;text-align:right' }],
  ]);

const remarksRoom = { width: 122, height: 23, size: 9, smallest: 6 };
/**
 * Uses the same room as the footer, so the warning and the clipped print agree.
 */
export const remarksFit = (remarks: string): boolean => fit(remarks.trim(), remarksRoom).fits;

/**
 * When `isSigned` is false, both cells are drawn empty and the remarks are dropped with the
 * signature.
 */
function footer(context: PageContext, remarks: string, isSigned: boolean): Printable {
  const { text, size } = clipped(remarks.trim(), remarksRoom);
  return [
    row([0, ACTS_BOTTOM, 30], { lines: 'rb', padding: '1mm 1.5mm', style: 'font-size:9pt;overflow:hidden' }, [
      [
        126,
        isSigned && html`<p>Remarque(s) :</p><div style="font-size:${size}pt">${lines(text)}</div>`,
        { lines: 'lrb' },
      ],
      [
        65,
        isSigned &&
          html`<div class="signed"><p>Signature du prestataire</p>${signatureSlot(context.signature)}</div>`,
      ],
    ]),
    band(
      276.5,
      7.5,
      { middle: true, padding: '0 1mm', style: 'font-size:7pt;line-height:.95;text-align:center' },
      `${dataProtection} ${addressesOf(context).dataProtection}.`,
    ),
  ];
}

export interface Act {
  code?: string | null;
  label?: string | null;
  count?: number;
  frequency?: string;
  period?: string;
  duration?: string;
  unit?: string;
  justification?: string;
}

/** Lays acts out as blocks of three rows: 7 on the first page, 11 on each following one, numbered throughout. */
export function actPages(acts: readonly Act[]): Printable[] {
  const pages: Printable[] = [];
  // The step runs after the push, when a length of 1 means that the first page was just filled.
  // The pages start at acts 0, 7, 18 and 29, so 20 acts are split into 7, 11 and 2.
  for (let first = 0; first < acts.length; first += pages.length === 1 ? 7 : 11) {
    const onPage = acts.slice(first, first + (pages.length ? 11 : 7));
    // `pages.length` is still this page's index here. Seven blocks of 21 mm end at 239.5 mm on the
    // first page, and eleven end at 237 mm on a following one, both above the footer. The tops
    // count on following sheets having the short header, which isn't so with "repeated".
    pages.push(onPage.map((act, at) => renderActBlock(act, first + at, actsTop(pages.length) + 21 * at)));
  }
  return pages;
}

function renderActBlock(act: Act, index: number, top: number): Printable {
  const { code, count = 1, frequency = '', period, duration = '', unit, justification = '' } = act;
  const label = act.label ?? '';
  // A label of more than 95 characters is cut to 92 and three dots, so it is never longer than 95.
  const text = `Libellé : ${label.length > 95 ? `${label.slice(0, 92)}...` : label}`;
  // The text may not wrap in its 7 mm row, so its size is lowered instead, down to 6 pt. The 3 mm
  // are the cell's padding on both sides.
  const sized = (value: string, width: number) => ({
    style: `font-size:${fit(value, { width: width - 3, size: 9, smallest: 6 }).size}pt;white-space:nowrap`,
  });
  return [
    row([0, top, 7], actCell, [
      [
        6,
        String(index + 1).padStart(2, '0'),
        { padding: '1.9mm 0 0', style: 'font-size:9pt;text-align:center' },
      ],
      [25, `Acte : ${code ?? ''}`, sized(`Acte : ${code}`, 25)],
      [160, text, sized(text, 160)],
    ]),
    row([0, top + 7, 7], actCell, [
      [38.2, `Nombre : ${count}`],
      [38.2, `Fréquence : ${frequency}`],
      [38.2, html`<i>${period}</i>`],
      [38.2, `Durée : ${duration}`],
      [38.2, html`<i>${unit}</i>`],
    ]),
    box([0, top + 14, 191, 7], actCell, `Justification médicale :${justification}`),
  ];
}
