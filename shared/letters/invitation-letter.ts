/*
 * Builds the printed invitation as a single sheet: the colleague's address on top, then the same
 * letter in French and in German, with a rule between them. The code, the website and the
 * signature are put into both texts, so a change to one language usually needs its counterpart in
 * the other.
 */
import { type Html, html } from '../documents/html.ts';
import { joined, type PrintedDoctor } from '../documents/people.ts';
import type { PrintedDocument } from '../documents/print.ts';
import type { LetterDoctorRecipient } from '../records/letter-recipients.ts';
import { recipientLines } from './letter.ts';

interface Invitation {
  colleague: LetterDoctorRecipient;
  code: string;
  /** The messaging service's address, as a reader types it. */
  website: string;
  sender: Pick<PrintedDoctor, 'title' | 'name' | 'surname'>;
}

const WOMAN = 1;

/** The letter, in French and German, to a colleague who can register with the messaging service by its code. */
export function invitationLetter({ colleague, code, website, sender }: Invitation): PrintedDocument {
  // Any other value, a missing one included, gets the masculine salutation in both languages.
  const isWoman = colleague.sex === WOMAN;
  const signer = joined(' ', sender.title, sender.surname, sender.name);
  const shownCode = html`<b style="font-size:13pt;letter-spacing:1px">${code}</b>`;
  // Has the same width as the address box and the rule, so that their edges line up.
  const block = (paragraphs: Html[]) =>
    html`<div style="width:18.9cm;margin:10mm auto 0;line-height:1.5">${paragraphs.map((text) => html`<p style="margin:1px 0">${text}</p>`)}</div>`;
  const french = [
    html`${isWoman ? 'Chère Consœur' : 'Cher Confrère'},`,
    html`Vous pouvez télécharger la version PDF de ma lettre ainsi qu'une version texte avec traduction dans la langue de votre choix sur <b>${website}</b>.`,
    html`L'inscription ne prend qu'une minute environ. Veuillez utiliser le code d'invitation : ${shownCode}`,
    html`Tessaly est entièrement <b>gratuit</b>.`,
    html`Confraternellement,<br>${signer}`,
  ];
  const german = [
    html`${isWoman ? 'Liebe Kollegin' : 'Lieber Kollege'},`,
    html`Sie können die PDF-Version meines Briefes sowie eine Textversion mit Übersetzung in die Sprache Ihrer Wahl auf <b>${website}</b> herunterladen.`,
    html`Die Registrierung dauert nur etwa eine Minute. Bitte verwenden Sie den Einladungscode:<br>${shownCode}`,
    html`Tessaly ist vollständig <b>kostenlos</b>.`,
    html`Kollegiale Grüße,<br>${signer}`,
  ];
  // The break stands before each line but the first: three lines get two breaks, and none trails.
  const address = recipientLines(colleague).map((line, index) => html`${index > 0 && html`<br>`}${line}`);
  // The address box has a fixed height that includes its padding. The address starts 38.8 mm down,
  // which leaves it 52.2 mm, and within that its number of lines doesn't move the letters.
  return {
    title: 'Invitation',
    sheets: [
      html`<div style="line-height:1.2">
        <div style="box-sizing:border-box;width:18.9cm;height:9.1cm;margin:0 auto;padding:38.8mm 0 0 calc(10cm + 20px)">${address}</div>
        ${block(french)}
        <hr style="width:18.9cm;margin:10mm auto 0;border:0;border-top:1px solid #ccc">
        ${block(german)}
      </div>`,
    ],
  };
}
