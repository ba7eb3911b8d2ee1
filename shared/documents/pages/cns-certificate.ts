/*
 * Lays out the sheets of a CNS certificate and supplies the building blocks for their content.
 * `certificateCopies` makes one sheet per chosen copy: it draws the frame with doctor, provider
 * code, title and data protection notice, and asks the certificate for its caption and body by
 * copy number. The other exports are the bands, labelled lines, cells and standard texts from
 * which a certificate composes those parts. Bands leave out their top line, so they have to be
 * stacked edge to edge from the title downwards.
 */
import { recordKinds } from '../../records/kinds.ts';
import { cnsCodeImage, cnsQrCode } from '../cns-code.ts';
import {
  box,
  formBlockCode,
  formBlockDoctor,
  formBlockProviderCode,
  formPage,
  type Look,
} from '../form-page.ts';
import { type Html, html, type Printable } from '../html.ts';
import type { PrintedPatient } from '../people.ts';
import { signatureSlot } from '../signature.ts';
import {
  type CopyNumber,
  defaultCertificateCopies,
  defaultCnsAddresses,
  type PageContext,
} from './context.ts';
import { dateText } from './values.ts';

interface CnsCertificate {
  kind: 'certTravail' | 'certFamiliales' | 'certMaternite';
  title: string;
  /** Whom the 2D code names. Without a matricule, it names the record's patient. */
  insured: PrintedPatient;
  /** Blocks E and F. */
  people: Printable;
  captions: Record<CopyNumber, Printable>;
  /** The blocks from 107 mm down to `footerTop`. */
  body(copy: CopyNumber): Printable;
  /**
   * Where the data protection band starts, in millimetres; 270.5 if left out. The body has to
   * reach down to it and end with a line, as that band has none at its top.
   */
  footerTop?: number;
}

/** The chosen copies of a CNS certificate, one sheet each, always in order. Only the first carries the 2D code. */
export function certificateCopies(context: PageContext, certificate: CnsCertificate): Html[] {
  const {
    doctor,
    patient,
    copies = defaultCertificateCopies,
    cnsSoftwareIdentifier: software = '',
  } = context;
  const { kind, title, insured, people, captions, body, footerTop = 270.5 } = certificate;
  // Called just for copy 1, so printing copies 2 and 3 alone draws no code and can't fail on it.
  const code = () => {
    // The flag wins over a stored number: with `no_matricule` set, the code gets an empty text
    // even if a matricule is there.
    const matricule = insured.no_matricule ? '' : String(insured.matricule || '');
    const image = cnsCodeImage({
      ...{ software, doctor, patient, matricule },
      form: recordKinds[kind].formCode,
    });
    // Fails the whole print, so copy 1 can't come out without its code.
    if (!image) throw new Error(`${kind}: the 2D code could not be drawn`);
    return image;
  };
  // Filtering the fixed list, not the chosen one, gives the order and drops repeats: `[3, 1, 1]`
  // prints copy 1, then copy 3. An empty choice prints no sheet.
  return defaultCertificateCopies
    .filter((copy) => copies.includes(copy))
    .map((copy) =>
      formPage([
        formBlockDoctor(doctor),
        formBlockProviderCode(doctor, 'prestataire'),
        formBlockCode(copy === 1 && code()),
        people,
        formBlockCertificateTitle(title, captions[copy]),
        body(copy),
        band(
          footerTop,
          13,
          { middle: true, padding: '0 3mm', style: 'text-align:center;font-size:7pt;line-height:1.2' },
          `${dataProtection} ${addressesOf(context).dataProtection}`,
        ),
      ]),
    );
}

/** A block across the page. The block above it draws its top line. */
export const band = (top: number, height: number, look: Look, content: Printable): Html =>
  box([0, top, 191, height], { lines: 'lrb', ...look }, content);

const centred: Look = { middle: true, padding: '0 25mm', style: 'text-align:center' };

/**
 * Ends at 107 mm (72.5 + 34.5), where the body begins.
 */
const formBlockCertificateTitle = (title: string, caption: Printable) =>
  band(72.5, 34.5, centred, [
    html`<p style="font-size:14pt;font-weight:bold;text-transform:uppercase;line-height:1.15">${title}</p>`,
    html`<p style="font-size:10pt;margin-top:2mm">${caption}</p>`,
  ]);

/** Block E, as labels of this width in millimetres and their values. */
export const identityBlock = (width: number, entries: readonly [Printable, Printable][]): Html =>
  box(
    [0, 52.5, 90, 20],
    { lines: 'trbl', padding: '1mm 2mm', middle: true },
    entries.map(([name, value]) =>
      line([label(name, width), html`<div>${value}</div>`], 'margin:.5mm 0;white-space:normal'),
    ),
  );

/** Block H: what the doctor found. */
export const findingBlock = (text: string): Html => band(107, 14, centred, html`<p><b>${text}</b></p>`);

export function issueBlock(
  top: number,
  height: number,
  date: string | null,
  { signature }: PageContext,
): Html {
  return band(top, height, { padding: '3mm', style: 'display:flex;justify-content:space-between' }, [
    html`<div><p>Date d’établissement du présent certificat :</p>${line(dateCells(date), 'margin:3mm 0 0 20mm')}</div>`,
    html`<div class="signed" style="width:85mm;text-align:center"><p>Signature du prestataire :</p>${signatureSlot(signature)}</div>`,
  ]);
}

/** The small print. `gap` is the millimetres under each paragraph. */
export const notesBlock = (top: number, height: number, gap: number, notes: Printable): Html =>
  band(top, height, { padding: '2mm' }, html`<div class="notes" style="--gap:${gap}mm">${notes}</div>`);

/** The notes that the superscripts (1), (2) and (3) refer to. */
export const numbered = (...items: Printable[]): Html =>
  html`<ol>${items.map((item) => html`<li>${item}</li>`)}</ol>`;

/**
 * `numbered` counts its items by position, so a mark of 2 points to the second item passed there.
 * Reordering the notes means changing the marks too.
 */
export const noteMark = (mark: number | '*'): Html => html`<sup>(${mark})</sup>`;

/** Labels and cells side by side. */
export const line = (content: Printable, style = ''): Html =>
  html`<div class="line" style="${style}">${content}</div>`;

/** A label in a `line`; its width is in millimetres. */
export const label = (text: Printable, width?: number): Html =>
  html`<span style="flex:none;${width ? `width:${width}mm` : ''}">${text}</span>`;

export const longCell = (content: Printable): Html => html`<span class="cell long">${content}</span>`;
export const wideCell = (content: Printable): Html =>
  html`<span class="cell" style="width:40mm">${content}</span>`;
/**
 * Takes flags of 0 and 1 as well as booleans. Without the `!!`, a 0 would itself become the cell's
 * content.
 */
export const crossCell = (isSet: unknown): Html => longCell(!!isSet && 'X');

/**
 * Relies on `dateText` giving day, month and year in this order, with slashes between them. The
 * year gets the long cell.
 */
export function dateCells(stored: string | null): Html {
  const [day, month, year] = dateText(stored).split('/');
  return html`<span class="cell">${day}</span><span class="cell">${month}</span>${longCell(year)}`;
}

/** Null leaves both cells empty. */
export const yesNoCells = (answer: boolean | null): Printable => [
  label('OUI'),
  crossCell(answer),
  label('NON'),
  crossCell(answer === false),
];

/**
 * Addresses in the context replace the defaults as a whole; they aren't merged one by one.
 */
export const addressesOf = ({ cnsAddresses = defaultCnsAddresses }: PageContext) => cnsAddresses;

export const postalAddress = 'CNS - Département Prestations en espèces L-2980 Luxembourg';

/**
 * Its mark refers to note 1, so a form with this caption needs notes whose first item explains it.
 */
export const firstCaption = html`Volet 1 à transmettre à la caisse de maladie compétente ${noteMark(1)}`;

/**
 * The printed address and the one passed to the QR code are the same value, so they can't drift
 * apart.
 */
export const digitalAccess = (web: string): Html =>
  html`<p>${cnsQrCode(web)}Pour consulter vos prochains certificats de manière digitale ou pour vous permettre de les transmettre digitalement à la CNS, veuillez vous rendre sur : ${web} ou scanner ce code QR :</p>`;

export const prolongationRule =
  'En cas de prolongation de l’incapacité de travail au-delà de la période fixée initialement, un nouveau certificat médical doit être adressé à la CNS avant l’expiration du 2e jour ouvré suivant celui prévu initialement pour la reprise du travail. Si ce dernier jour est un samedi, un dimanche ou un jour férié, le délai est prolongé jusqu’au prochain jour ouvrable.';

/** The forms differ in this one word. */
export const noAlterations = (article: 'de' | 'des' = 'de'): string =>
  `Aucun ajout, inscription, rature, modification ou complément de données ne peut être fait par l’assuré ou par un tiers dans les rubriques du certificat réservées au prestataire, ce sous peine ${article} sanctions et de nullité du certificat.`;

/**
 * Ends in a colon because `certificateCopies` puts the address right after it.
 */
export const dataProtection =
  "La CNS traite vos données pour la gestion de vos prestations de sécurité sociale. Pour plus d'informations sur la gestion de vos données personnelles et pour exercer vos droits (accès, rectification, suppression, etc.), veuillez consulter notre politique de protection des données à l'adresse suivante :";
