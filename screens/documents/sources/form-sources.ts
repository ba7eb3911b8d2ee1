import { defaultCnsAddresses } from '#shared/documents/pages/context.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { type Text, text } from '../../data/text.ts';

export interface FormSource {
  title: string;
  /** Absent for a form that is laid out here. */
  publisher?: string;
  url?: string;
  /** Shown only beside a `url`. */
  also?: { publisher: string; url: string };
  edition: string;
}

/** A form with a code is the CNS's, and the code is its edition. Its link leads to the CNS's site. */
const sourceOf = ({ title, formCode, isSentToCns }: RecordKind): FormSource => ({
  title,
  edition: formCode ?? '',
  ...(formCode && { publisher: 'CNS', url: defaultCnsAddresses.web }),
  ...(isSentToCns && { also: { publisher: 'Guichet.lu', url: defaultCnsAddresses.citizenPortal } }),
});

const groupOf = (kind: string) =>
  kind.startsWith('cert')
    ? 'certificates'
    : /^(demandes|declarations|pai$)/.test(kind)
      ? 'requests'
      : 'prescriptions';

const titles = {
  prescriptions: text('formSources.prescriptions', 'Ordonnances et lettres'),
  certificates: text('formSources.certificates', 'Certificats'),
  requests: text('formSources.requests', 'Demandes et déclarations'),
};

export const formSourceGroups: { key: string; title: Text; forms: FormSource[] }[] = [
  ...Object.entries(titles).map(([key, title]) => ({
    key,
    title,
    forms: Object.entries(recordKinds).flatMap(([kind, row]) => (groupOf(kind) === key ? sourceOf(row) : [])),
  })),
  {
    key: 'blank',
    title: text('miscPage.blankForms', 'Formulaires vierges'),
    forms: [
      'Ordonnance Médicale (ancien format)',
      'Commandes de vaccins et produits d’immunisation passive',
    ].map((title) => ({ title, edition: '' })),
  },
];
