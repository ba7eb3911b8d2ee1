/*
 * Holds the table of the summary's fields by section and row, and makes the blank form that
 * belongs to it. Typed texts and boxes point to a value in the stored form, while card fields
 * compute theirs from the identities whenever they are read. The table is built once, as the
 * module loads, so the constants that its builders use must stand above it. mergeSummaries,
 * keepNewLines and summaryValues walk the same table, so the numbers, the names and the order of
 * fields within a row decide how stored forms are read.
 */
import { type Text, text } from '../../screen-text.ts';

/** What a summary holds as typed: texts, and for each choice the number of its ticked box. */
export type SummaryForm = Record<string, unknown>;

/** The cards that the form takes the identities from. */
export interface SummaryCards {
  patient: {
    maiden_name: string | null;
    /**
     * Holds the first name: field 15 prints it as "Prénom", and surname goes to field 16. The
     * doctor's card is read the same way.
     */
    name: string;
    surname: string;
    /**
     * Only "female" and "male" tick a box. With null or another text, fields 17 and 18 both stay
     * empty.
     */
    sex: string | null;
    birth_date: string | null;
    /**
     * Turned into a string before it is cut, as it may come as a number. Field 20 drops the first
     * eight characters: 1980010112345 gives "12345".
     */
    matricule: string | number | null;
    /**
     * 1 means that the patient has no matricule. Null and other numbers count as having one.
     */
    no_matricule: number | null;
  };
  doctor: {
    code_prestataire: string;
    name: string;
    surname: string;
    numeroRue: string | null;
    rue: string | null;
    codePostal: string | null;
    localite: string | null;
    telephone: string | null;
  };
}

/** A field of the official form, by its number there. It has one of `name`, `choice` and `from`. */
export interface SummaryField {
  /**
   * Must be unique, and must not change for a box: the stored form holds this number as a string,
   * so another number would untick or reassign the boxes of saved summaries.
   */
  id: number;
  label: Text;
  /**
   * summaryValues then prints the first ten characters as a day if they read YYYY-MM-DD, so a time
   * behind them is dropped.
   */
  isDate?: boolean;
  /** The stored text that fills it. */
  name?: string;
  /** The stored choice of which it is one box. */
  choice?: string;
  /** Fills it from a card: a text, or whether to tick the box. */
  from?(cards: SummaryCards): string | boolean | null;
  /**
   * Where it returns false, the printed form leaves the field out, even if the stored form still
   * holds a text for it. A field without it is not held back.
   */
  shownIf?(form: SummaryForm, cards: SummaryCards): boolean;
}

export interface SummaryRow {
  /**
   * merge.ts compares labels by identity to find a free line for an entry. Rows that may take each
   * other's entries must therefore share one object, or have no label at all.
   */
  label?: Text;
  /**
   * In a section with extra, a row whose first field has a name counts as a numbered line, which
   * merging may fill. Its typed fields must then stand in the same order as extra.fields, because
   * they are matched by position.
   */
  fields: SummaryField[];
}

export interface SummarySection {
  /**
   * Its French text also heads each further line in the printed extras.
   */
  title: Text;
  rows: SummaryRow[];
  /** Lines that the form has no room for. They go on a page of their own. */
  extra?: { name: string; fields: { name: string; label: Text; isDate?: boolean }[] };
}

const words = {
  type: text('summary.type', 'Type'),
  surname: text('summary.surname', 'Nom'),
  firstName: text('summary.firstName', 'Prénom'),
  phone: text('summary.phone', 'Téléphone'),
  description: text('summary.description', 'Description'),
  appeared: text('summary.appeared', 'Apparu le'),
  ended: text('summary.ended', 'Terminé le'),
  done: text('summary.done', 'Fait'),
  notDone: text('summary.notDone', 'Non fait'),
  recall: text('summary.recall', 'Rappel'),
  yes: text('summary.yes', 'Oui'),
  no: text('summary.no', 'Non'),
  place: text('summary.place', 'Lieu de dépôt'),
  person: text('summary.person', 'Personne de confiance'),
};

const typed = (id: number, name: string, label: Text, isDate?: boolean): SummaryField => ({
  id,
  name,
  label,
  isDate,
});
/**
 * The boxes of one group share the choice, which holds a single number, so at most one is ticked:
 * "4" under patientSummaryVersion ticks box 4 and leaves box 5 empty.
 */
const box = (id: number, choice: string, label: Text): SummaryField => ({ id, choice, label });
/**
 * Has neither name nor choice, so its value enters neither a new form nor the names that are
 * merged.
 */
const card = (
  id: number,
  label: Text,
  from: (cards: SummaryCards) => string | boolean | null,
  isDate?: boolean,
): SummaryField => ({ id, label, from, isDate });

/**
 * The name is the capitalised end of a stored name. With a small first letter it is also the key
 * in the further lines: "FirstName" gives contact1FirstName and firstName. linesOf leaves out
 * problemNumber by that very key.
 */
type Part = readonly [name: string, label: Text, isDate?: boolean];

/** Three numbered lines with the same fields, "contact1Type" to "contact3Phone", and further ones. */
function lines(
  title: Text,
  first: number,
  line: string,
  extra: string,
  parts: readonly Part[],
): SummarySection {
  // Numbers run on through the parts, then the rows. Contacts start at 26 with four parts, so the
  // third line's phone is 26 + 2 * 4 + 3 = 37, and allergies follow at 38. Another part or row
  // would shift into the next section's numbers.
  return {
    title,
    rows: [0, 1, 2].map((row) => ({
      fields: parts.map(([name, label, isDate], part) =>
        typed(first + row * parts.length + part, `${line}${row + 1}${name}`, label, isDate),
      ),
    })),
    extra: {
      name: extra,
      fields: parts.map(([name, label, isDate]) => ({
        name: name[0]!.toLowerCase() + name.slice(1),
        label,
        isDate,
      })),
    },
  };
}

/** In the first group the boxes come before the recall, in the second after it. */
function vaccine(first: number, name: string, label: Text, isBoxFirst = false): SummaryRow {
  // With first = 80 and the boxes first, they are 80 and 81 and the recall is 82. With first = 92
  // the recall is 92 and the boxes are 93 and 94.
  const boxes = isBoxFirst ? first : first + 1;
  // A box stays first in the list even where the recall has the lower number. A typed field in
  // front would make merging treat this fixed vaccine as a numbered line. Done comes before not
  // done in each row, since merging carries a tick over by its position.
  const fields = [
    box(boxes, `${name}_status`, words.done),
    box(boxes + 1, `${name}_status`, words.notDone),
    typed(isBoxFirst ? first + 2 : first, `${name}_recall`, words.recall),
  ];
  return { label, fields };
}
function namedVaccine(first: number, nameId: number, name: string, label: Text): SummaryRow {
  const { fields } = vaccine(first, name, label);
  // The name goes in front, which makes the row a numbered line, and name then recall matches the
  // order in otherVaccinsExtra. The name's number lies apart: for riskVaccin it is 129, beside 101
  // to 103.
  return { label, fields: [typed(nameId, `${name}_name`, vaccineName), ...fields] };
}
/**
 * Its section has no extra, so a merge takes the whole row from the first form that filled any of
 * it. A yes is thus never paired with another form's person.
 */
const wish = (label: Text, fields: SummaryField[]): SummaryRow => ({ label, fields });
/**
 * One object for three rows, so that a merged vaccine may move to whichever of them is free. The
 * row for vaccines by risk has its own label and stays apart.
 */
const otherVaccine = text('summary.otherVaccine', 'Autre vaccin');
const vaccineName = text('summary.vaccine', 'Vaccin');

const hasMatricule = ({ patient }: SummaryCards) => patient.no_matricule !== 1;
/**
 * "7" is the number of the box for another depositary, compared as a string. It has to follow that
 * box if the number changes.
 */
const isOtherDepositary = (form: SummaryForm) => form.patientSummaryDepositary === '7';
const hasOtherId = (_: SummaryForm, cards: SummaryCards) => !hasMatricule(cards);

/**
 * The 132 fields of the patient summary. The screen's form, the printed one and their template all come from here. The
 * names are those of the stored forms.
 */
export const summarySections: SummarySection[] = [
  {
    title: text('summary.declaration', 'Déclaration'),
    rows: [
      {
        fields: [
          typed(1, 'declarationNumber', text('summary.declarationNumber', 'Numéro')),
          typed(2, 'establishmentDate', text('summary.establishmentDate', 'Établie le'), true),
        ],
      },
      {
        label: text('summary.declarationType', 'Type'),
        fields: [box(3, 'declarationType', text('summary.adultSummary', 'Résumé patient adulte'))],
      },
      {
        label: text('summary.version', 'Version'),
        fields: [
          box(4, 'patientSummaryVersion', text('summary.firstVersion', 'Première version')),
          box(5, 'patientSummaryVersion', text('summary.update', 'Mise à jour')),
        ],
      },
      {
        label: text('summary.depositary', 'Dépositaire'),
        fields: [
          box(6, 'patientSummaryDepositary', text('summary.referringDoctor', 'Médecin référent')),
          box(7, 'patientSummaryDepositary', text('summary.otherDepositary', 'Autre dépositaire')),
          { ...typed(8, 'otherSpecify', text('summary.specify', 'Lequel')), shownIf: isOtherDepositary },
        ],
      },
    ],
  },
  {
    title: text('summary.doctor', 'Médecin'),
    rows: [
      {
        fields: [
          card(9, text('summary.providerCode', 'Code prestataire'), ({ doctor }) => doctor.code_prestataire),
          card(10, words.firstName, ({ doctor }) => doctor.name),
          card(11, words.surname, ({ doctor }) => doctor.surname),
        ],
      },
      {
        fields: [
          card(12, text('summary.address', 'Adresse'), ({ doctor }) => {
            // A missing part becomes an empty text, as the template would otherwise print the word
            // "null".
            const [number, street, code, town] = [
              doctor.numeroRue,
              doctor.rue,
              doctor.codePostal,
              doctor.localite,
            ].map((part) => part ?? '');
            // For example "12, Grand-Rue, L-1660 Luxembourg".
            return `${number}, ${street}, L-${code} ${town}`;
          }),
          card(13, words.phone, ({ doctor }) => doctor.telephone),
        ],
      },
    ],
  },
  {
    title: text('summary.patient', 'Patient'),
    rows: [
      {
        fields: [
          card(14, text('summary.maidenName', 'Nom de naissance'), ({ patient }) => patient.maiden_name),
          card(15, words.firstName, ({ patient }) => patient.name),
          card(16, words.surname, ({ patient }) => patient.surname),
        ],
      },
      {
        fields: [
          card(17, text('summary.female', 'Femme'), ({ patient }) => patient.sex === 'female'),
          card(18, text('summary.male', 'Homme'), ({ patient }) => patient.sex === 'male'),
          card(19, text('summary.birthDate', 'Né(e) le'), ({ patient }) => patient.birth_date, true),
          card(20, text('summary.matricule', 'Matricule, après la date'), (cards) =>
            hasMatricule(cards) ? String(cards.patient.matricule ?? '').slice(8) : null,
          ),
        ],
      },
      {
        fields: [
          {
            ...typed(21, 'otherIdentifierType', text('summary.otherIdentifierType', 'Type d’identifiant')),
            shownIf: hasOtherId,
          },
          {
            ...typed(22, 'otherIdentifier', text('summary.otherIdentifier', 'Autre identifiant')),
            shownIf: hasOtherId,
          },
        ],
      },
    ],
  },
  {
    title: text('summary.legalRepresentative', 'Représentant légal'),
    rows: [
      {
        fields: [
          typed(23, 'legalRepName', words.surname),
          typed(24, 'legalRepFirstName', words.firstName),
          typed(25, 'legalRepPhone', words.phone),
        ],
      },
    ],
  },
  lines(text('summary.contacts', 'Personnes à contacter'), 26, 'contact', 'contactsExtra', [
    ['Type', words.type],
    ['Name', words.surname],
    ['FirstName', words.firstName],
    ['Phone', words.phone],
  ]),
  lines(text('summary.allergies', 'Allergies'), 38, 'allergy', 'allergiesExtra', [
    ['Type', words.type],
    ['Agent', text('summary.agent', 'Agent')],
    ['Symptoms', text('summary.symptoms', 'Symptômes')],
  ]),
  lines(text('summary.inactive', 'Antécédents'), 47, 'inactive', 'inactiveExtra', [
    ['Type', words.type],
    ['Description', words.description],
    ['AppearanceDate', words.appeared, true],
    ['EndDate', words.ended, true],
  ]),
  lines(text('summary.active', 'Problèmes actuels'), 59, 'active', 'activeExtra', [
    ['Problem', text('summary.problem', 'Problème')],
    ['TakenBy', text('summary.takenBy', 'Suivi par')],
    ['AppearanceDate', words.appeared, true],
  ]),
  lines(text('summary.treatments', 'Traitements'), 68, 'treatment', 'treatmentsExtra', [
    ['Description', words.description],
    ['StartDate', text('summary.since', 'Depuis le'), true],
    ['ProblemNumber', text('summary.problemNumber', 'Problème n°')],
  ]),
  lines(text('summary.devices', 'Dispositifs et implants'), 77, 'device', 'devicesExtra', [
    ['Description', words.description],
  ]),
  {
    title: text('summary.vaccinations', 'Vaccinations'),
    rows: [
      vaccine(80, 'dtapIpv', text('summary.dtapIpv', 'DTaP-IPV'), true),
      vaccine(83, 'diphterie', text('summary.diphtheria', 'Diphtérie'), true),
      vaccine(86, 'tetanos', text('summary.tetanus', 'Tétanos'), true),
      vaccine(89, 'coqueluche', text('summary.pertussis', 'Coqueluche'), true),
      vaccine(92, 'ipv', text('summary.ipv', 'Polio (IPV)')),
      vaccine(95, 'pps23', text('summary.pps23', 'Pneumocoques')),
      vaccine(98, 'flu', text('summary.flu', 'Grippe')),
      namedVaccine(101, 129, 'riskVaccin', text('summary.riskVaccine', 'Selon le risque')),
      namedVaccine(104, 130, 'otherVaccin1', otherVaccine),
      namedVaccine(107, 131, 'otherVaccin2', otherVaccine),
      namedVaccine(110, 132, 'otherVaccin3', otherVaccine),
    ],
    extra: {
      name: 'otherVaccinsExtra',
      fields: [
        { name: 'name', label: vaccineName },
        { name: 'recall', label: words.recall },
      ],
    },
  },
  {
    title: text('summary.wishes', 'Volontés'),
    rows: [
      wish(text('summary.organDonor', 'Don d’organes'), [
        box(113, 'organDonor_status', words.yes),
        box(114, 'organDonor_status', words.no),
        box(115, 'organDonor_status', text('summary.unknown', 'Inconnu')),
        typed(116, 'organDonor_place', words.place),
        typed(117, 'organDonor_person', words.person),
      ]),
      wish(text('summary.endOfLife', 'Fin de vie'), [
        box(118, 'endOfLife_status', words.yes),
        box(119, 'endOfLife_status', words.no),
        typed(120, 'endOfLife_person', words.person),
      ]),
      wish(text('summary.directive', 'Directive anticipée'), [
        box(121, 'anticipatedDirective_status', words.yes),
        box(122, 'anticipatedDirective_status', words.no),
        typed(123, 'anticipatedDirective_place', words.place),
        typed(124, 'anticipatedDirective_person', words.person),
      ]),
      wish(text('summary.otherWish', 'Autre volonté'), [
        box(125, 'other_status', words.yes),
        box(126, 'other_status', words.no),
        typed(127, 'other_place', words.place),
        typed(128, 'other_person', words.person),
      ]),
    ],
  },
];

/** A new summary, as the screen starts it. */
export const newSummaryForm = (now = new Date()): SummaryForm => ({
  ...Object.fromEntries(summarySections.flatMap(namesOf).map((name) => [name, ''])),
  ...Object.fromEntries(summarySections.flatMap(({ extra }) => (extra ? [[extra.name, []]] : []))),
  declarationType: '3',
  establishmentDate: now.toISOString().slice(0, 16),
});

/**
 * Card fields yield an empty list, which flatMap drops. A choice comes once for each of its boxes,
 * and the repeats collapse when newSummaryForm makes an object of the names.
 */
const namesOf = ({ rows }: SummarySection): string[] =>
  rows.flatMap(({ fields }) => fields.flatMap(({ name, choice }) => name ?? choice ?? []));
