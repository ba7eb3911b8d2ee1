/*
 * Builds the lists of codes to choose from for a document's class, type, confidentiality and
 * format. Short tables become uniform rows, and one function turns the rows into labelled, sorted
 * options with two ways to look them up. This happens once, on import, so the constants that the
 * lists use must stand above them; buildDspCodeOptions is hoisted and may stand below.
 */
import documentTypes from './document-types.json' with { type: 'json' };

export interface DspCodeRow {
  code: string;
  /** The OID of its coding scheme. */
  scheme: string;
  /**
   * Labels in three languages; the option's own label takes French first.
   */
  displayEn: string;
  displayFr: string;
  displayDe: string;
  description: string;
  /** The classes whose documents may have this type. */
  relatedClassCodes: readonly string[];
}

export interface DspCodeOption extends DspCodeRow {
  /** The option's value in a list to choose from. */
  key: string;
  /**
   * The bare label, without a code.
   */
  baseLabel: string;
  /**
   * The label with the code or a part of it, where that helps to tell options apart.
   */
  selectLabel: string;
}

const LOINC = '2.16.840.1.113883.6.1';
const IHE_FORMATS = '1.3.6.1.4.1.19376.1.2.3';

/**
 * Labels come in the order French, German, English. A missing one repeats the French, so ['PDF']
 * serves for all three, and a missing description repeats the English label.
 */
const row = (
  scheme: string,
  code: string,
  [displayFr, displayDe = displayFr, displayEn = displayFr]: readonly string[],
  description = displayEn!,
): DspCodeRow => ({
  scheme,
  code,
  displayFr: displayFr!,
  displayDe: displayDe!,
  displayEn: displayEn!,
  description,
  relatedClassCodes: [],
});

/**
 * The third item is given only where the description differs from the English label, as for "35".
 */
const classes: [code: string, labels: string[], description?: string][] = [
  ['10', ['Données personnelles', 'Persönliche Daten', 'Personal data']],
  ['15', ['Synthèses', 'Synthesen', 'Syntheses']],
  ['20', ['Certificats et déclarations', 'Zertifikate und Deklarationen', 'Certificates and declarations']],
  ['25', ['Dispensations', 'Dispensation', 'Dispensation']],
  ['30', ['Documents de gestion', 'Management Dokumente', 'Management documents']],
  ['35', ['Données Médicales', 'Medizinische Dokumente', 'General medical data'], 'Medical documents'],
  ['40', ['Données Sociales', 'Soziale Daten', 'Social data']],
  ['45', ['Imagerie médicale', 'Bildbefundung', 'Medical imaging']],
  ['50', ['Laboratoire', 'Labor', 'Laboratory']],
  ['55', ['Prévention', 'Vorsorge', 'Prevention']],
  ['60', ['Données de Suivi de soins', 'Pflegepläne, Pflegeprotokolle', 'Care plans, care protocols']],
  ['65', ['Prescription', 'Verschreibung', 'Prescription']],
  ['70', ['Vaccination', 'Impfungen', 'Vaccinations']],
];

/** What the shared record's codes mean. */
export const dspClassOptions = buildDspCodeOptions(
  classes.map(([code, labels, description]) => row('1.3.182.5.7', code, labels, description)),
);

/** A sample of public codes: the real list takes the place of document-types.json. */
export const dspTypeOptions = buildDspCodeOptions(
  documentTypes.map((type) => ({ ...type, scheme: LOINC, description: type.displayEn })),
);

/**
 * The first item of each line is the code, the rest are its labels in the order that row expects.
 */
export const dspConfidentialityOptions = buildDspCodeOptions(
  [
    ['N', 'Normal', 'Normal', 'Normal'],
    ['R', 'Restreint', 'Eingeschränkt', 'Restricted'],
    ['V', 'Très restreint', 'Stark eingeschränkt', 'Very restricted'],
  ].map(([code, ...labels]) => row('2.16.840.1.113883.5.25', code!, labels)),
);

export const dspFormatOptions = buildDspCodeOptions([
  row(IHE_FORMATS, 'urn:ihe:iti:xds-sd:pdf:2008', ['PDF'], 'If the document is a PDF - file'),
  row(IHE_FORMATS, 'urn:ihe:iti:xds-sd:text:2008', ['TXT'], 'If the document contains text'),
  row(
    IHE_FORMATS,
    'urn:ihe:lab:xd-lab:2008',
    ['CDA'],
    'If the document is a structured XD-Lab conformant document',
  ),
  row(IHE_FORMATS, 'urn:ihe:pcc:xds-ms:2007', ['CDA'], 'If the document is a medical summary (XDS-MS)'),
  row(
    '1.3.182.5.10',
    'urn:esante:cda:cda1b:2013',
    ['CDA-1b'],
    'If the document is a medical document conformant to CDA Level 1b',
  ),
]);

export type DspCodeSystemOptions = ReturnType<typeof buildDspCodeOptions>;

/**
 * Copies the rows into options and returns them sorted, as data for a select field, and with two
 * lookups. The rows themselves stay unchanged.
 */
export function buildDspCodeOptions(rows: readonly DspCodeRow[]) {
  const options = rows.map((each): DspCodeOption => {
    // An empty label passes on to the next language, and the code is the last resort, so an option
    // never goes without a label unless its code is empty too.
    const baseLabel = each.displayFr || each.displayEn || each.displayDe || each.code;
    // A format's code says nothing to people, and two have the same label.
    const detail = each.code.startsWith('urn:') ? each.code.split(':').at(-2)! : each.code;
    // The scheme is part of the key, since two schemes may use the same code.
    // "urn:ihe:lab:xd-lab:2008" is shown as "CDA (xd-lab)", the PDF format as plain "PDF", and
    // class 10 as "Données personnelles (10)".
    return {
      ...each,
      key: `${each.scheme}|${each.code}`,
      baseLabel,
      selectLabel:
        baseLabel === 'CDA' || !each.code.startsWith('urn:') ? `${baseLabel} (${detail})` : baseLabel,
    };
  });
  // Ignores case and accents, and sorts 9 before 10.
  const { compare } = new Intl.Collator('fr', { numeric: true, sensitivity: 'base' });
  // Groups by the first related class, then sorts by label; options without a class come first.
  // toSorted makes a new list, so the lookups below still search in the order of the rows.
  const sorted = options.toSorted(
    (one, other) =>
      compare(one.relatedClassCodes[0] ?? '', other.relatedClassCodes[0] ?? '') ||
      compare(one.baseLabel, other.baseLabel),
  );
  return {
    options: sorted,
    selectData: sorted.map(({ key, selectLabel, description }) => ({
      value: key,
      label: selectLabel,
      description,
    })),
    // Case and outer blanks don't count. Null finds nothing, as every key contains "|".
    getOptionByValue: (value: string | null | undefined): DspCodeOption | undefined =>
      options.find(({ key }) => normalized(key) === normalized(value)),
    /** A code is found under another scheme, too, if no option has the wanted one. */
    findOptionByCode(code: string | null | undefined, scheme?: string): DspCodeOption | undefined {
      // "n" with an unknown scheme still finds the option "N". If several schemes share the code
      // and none is the wanted one, the first row wins.
      const found = options.filter((each) => normalized(each.code) === normalized(code));
      return found.find((each) => normalized(each.scheme) === normalized(scheme)) ?? found[0];
    },
  };
}

/**
 * Makes null and undefined comparable as ''. As a constant below the lists it isn't ready while
 * they are built, so only the lookups, called later, may use it.
 */
const normalized = (text: string | null | undefined): string => (text ?? '').trim().toLowerCase();
