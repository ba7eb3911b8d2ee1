import type { Text } from '../../screen-text.ts';
import type { Html } from '../html.ts';
import type { PrintedDoctor, PrintedPatient } from '../people.ts';
import type { Signature } from '../signature.ts';

/** What a page needs besides its row. The operation "get-document-context" returns all but the print choices. */
export interface PageContext extends PrintChoices {
  patient: PrintedPatient;
  doctor: PrintedDoctor;
  cnsSoftwareIdentifier?: string;
  cnsAddresses?: typeof defaultCnsAddresses;
  /** The practice's template "lettre". `isEdited` says that it differs from the shipped one. */
  letterTemplate?: { html: string; isEdited: boolean };
  /** The practice's own template for lab requests written as text, if it has edited the shipped one. */
  requestTemplate?: string;
  signature?: Signature | null;
  /** Of a document that another database wrote: the id that it has there, whose number its papers bear. */
  originalId?: number;
  /** For a numbered kind, set by `renderRecord`: its prefix and the row's id. Empty in a preview without id. */
  number?: string;
}

export interface PrintChoices {
  /** The pages are only shown, so a document that isn't stored yet may lack its number. */
  isPreview?: boolean;
  /** The copies ("volets") of a CNS certificate. The default is all three. */
  copies?: readonly CopyNumber[];
  /** Where the school certificate stands on the sheet. */
  placement?: 'default' | 'center' | 'sideways';
}

export const defaultCertificateCopies = [1, 2, 3] as const;
export type CopyNumber = (typeof defaultCertificateCopies)[number];

export const defaultCnsAddresses = {
  web: 'https://cns.public.lu',
  dataProtection: 'https://cns.public.lu',
  citizenPortal: 'https://guichet.public.lu',
};

/** What a kind's `page.ts` exports. */
export interface Page<Row> {
  /** Returns the sheets. */
  render(record: Row, context: PageContext): Html[];
  /** Returns the body's fields whose text is too long for its place on the page. */
  tooLong?(record: Row): string[];
  /** Names what the patient's and the doctor's cards hold that is too long for its place on the page. */
  identityTooLong?(people: Pick<PageContext, 'patient' | 'doctor'>): Text[];
}
