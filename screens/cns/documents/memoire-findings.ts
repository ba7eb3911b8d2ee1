/*
 * Turns a failed memoire deposit into the text shown to the user. A refusal for invalid content
 * carries its findings, which become lines under two headings: contact details that can be
 * corrected before sending again, and invoice lines that require a new invoice. The tables below
 * supply the labels and rules, while other errors get just their general text.
 */
import type { TFunction } from 'i18next';
import type { LineRule } from '#shared/billing/line-checks.ts';
import { type ContactField, contactMaxima, type MemoireFindings } from '#shared/cns/memoire-findings.ts';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { type Text, text } from '../../data/text.ts';

/** The text of a failed deposit, with a line for each field that the CNS couldn't print. */
export function depositErrorText(error: Error, t: TFunction): string {
  if (!(error instanceof Refusal && error.code === 'cns_memoire_invalid')) return errorText(error);
  // The cast relies on the code checked above; another refusal's `detail` may have a different
  // shape.
  const { contacts, lines, medicalText } = error.detail as MemoireFindings;
  // The tables hold keys with French defaults, so translation happens when the error is shown, in
  // the language then in use.
  const say = ({ key, french }: Text) => t(key, french);
  // A receiver's street that is too long starts with "Destinataire — Rue", followed by the value
  // and the maximum that contactMaxima gives for `rue`.
  const ofContacts = contacts.map(({ owner, field, value }) =>
    t('cnsMemoire.fieldTooLong', '{{field}} « {{value}} » : {{max}} caractères au maximum.', {
      field: `${say(owners[owner])} — ${say(contactFields[field])}`,
      value,
      max: contactMaxima[field],
    }),
  );
  const ofLines = lines.map(({ line, rule, value }) =>
    t('cnsMemoire.lineFinding', 'Ligne {{line}}, {{field}} « {{value}} » : {{rule}}', {
      line,
      field: say(lineRules[rule][0]),
      value,
      rule: say(lineRules[rule][1]),
    }),
  );
  // Counted among the line findings, so even on its own it brings up the heading that asks for a
  // new invoice.
  if (medicalText)
    ofLines.push(
      t(
        'cnsMemoire.medicalTextTooLong',
        'Justification médicale « {{value}} » : la CNS imprime une seule ligne, environ 150 caractères (moins en majuscules), et couperait la suite.',
        { value: medicalText },
      ),
    );
  // An empty list yields no heading either. With two contact findings and no line findings, the
  // result has four lines: the general text, one heading and the two findings.
  const under = (heading: string, findings: string[]) => (findings.length ? [heading, ...findings] : []);
  return [
    errorText(error),
    ...under(
      t('cnsMemoire.correctContacts', 'Corrigez ces coordonnées, puis envoyez-le de nouveau :'),
      ofContacts,
    ),
    ...under(
      t('cnsMemoire.redoInvoice', 'Supprimez cette facture et refaites-la avec ces lignes corrigées :'),
      ofLines,
    ),
  ].join('\n');
}

const owners = {
  doctor: text('cnsMemoire.owner.doctor', 'Médecin'),
  receiver: text('cnsMemoire.owner.receiver', 'Destinataire'),
  patient: text('cnsMemoire.owner.patient', 'Patient'),
};

/**
 * The Record type makes the compiler demand a label for each ContactField, so a field added to the
 * shared type must be named here too.
 */
const contactFields: Record<ContactField, Text> = {
  titre: text('cnsMemoire.field.titre', 'Titre'),
  nom: text('cnsMemoire.field.nom', 'Nom'),
  prenom: text('cnsMemoire.field.prenom', 'Prénom'),
  numeroRue: text('cnsMemoire.field.numeroRue', 'Numéro'),
  rue: text('cnsMemoire.field.rue', 'Rue'),
  codePays: text('cnsMemoire.field.codePays', 'Pays'),
  codePostal: text('cnsMemoire.field.codePostal', 'Code postal'),
  localite: text('cnsMemoire.field.localite', 'Localité'),
  telephone: text('cnsMemoire.field.telephone', 'Téléphone'),
  fax: text('cnsMemoire.field.fax', 'Fax'),
  email: text('cnsMemoire.field.email', 'E-mail'),
  bankDetails: text('cnsMemoire.field.bankDetails', 'Coordonnées bancaires'),
};

const threeCharacters = text('cnsMemoire.rule.suffix', '3 caractères au maximum.');
/**
 * The first text names the field and the second completes the sentence after the colon. The limits
 * are written out in the texts, so a change to a line check has to be repeated here by hand.
 */
const lineRules: Record<LineRule, [field: Text, rule: Text]> = {
  dent: [
    text('cnsMemoire.field.dent', 'Dent'),
    text('cnsMemoire.rule.dent', 'une seule dent par ligne, 3 caractères au maximum.'),
  ],
  face: [
    text('cnsMemoire.field.face', 'Face'),
    text('cnsMemoire.rule.face', '6 caractères au maximum par face.'),
  ],
  suffix: [text('cnsMemoire.field.suffix', 'Suffixe'), threeCharacters],
  prefix: [text('cnsMemoire.field.prefix', 'Préfixe'), threeCharacters],
  numeroSeance: [
    text('cnsMemoire.field.numeroSeance', 'N° de séance'),
    text('cnsMemoire.rule.numeroSeance', 'un seul chiffre.'),
  ],
  number: [
    text('cnsMemoire.field.number', 'Nombre'),
    text('cnsMemoire.rule.number', 'un nombre entier de 1 à 99.'),
  ],
  executant: [
    text('cnsMemoire.field.executant', 'Exécutant'),
    text('cnsMemoire.rule.executant', 'un code prestataire à 8 chiffres.'),
  ],
  lieuExecution: [
    text('cnsMemoire.field.lieuExecution', "Lieu d'exécution"),
    text('cnsMemoire.rule.lieuExecution', 'un code de lieu de la CNS (01, 02, 05 à 60).'),
  ],
  code: [
    text('cnsMemoire.field.code', 'Code'),
    text('cnsMemoire.rule.code', '10 caractères au maximum, sans préfixe ni suffixe.'),
  ],
  libelle: [
    text('cnsMemoire.field.libelle', 'Libellé'),
    text('cnsMemoire.rule.libelle', '1600 caractères au maximum.'),
  ],
};
