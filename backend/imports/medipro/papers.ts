/*
 * Turns a patient's certificates, letters, operative reports and prescriptions into import
 * records. The converters choose the text among several columns or a companion table, add headings
 * and labelled lines, and pass the result to `textRecord`, which drops an empty text and reports
 * an undated one as left out. `medication` yields a list of medicines by itself, because such a
 * list is kept even without a day. The converters share no state and may yield nothing, so a
 * caller can't count on one record for each row.
 */
import {
  blockText,
  cleanText,
  comingDay,
  importDay,
  isTrueCell,
  joinBlocks,
  joinLines,
  labelled,
  namesPerson,
  numberValue,
  plausibleDay,
  printed,
  recordId,
  textOrRtf,
  valueText,
} from '#shared/imports/values.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import type { ImportRecord, LeftOut, LeftOutReason } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { certificateFields, kineLabels } from './labels.ts';
import { medicineLine } from './permanent.ts';
import { rowsOf } from './store.ts';
import { fillTemplate, isUnfilled, type TemplateContext } from './template.ts';
import { accidentNumber } from './visits.ts';

type Converted = Generator<ImportRecord | LeftOut>;
/**
 * The optional extras of a text record. The fields that `textRecord` sets itself are excluded,
 * because the extras are spread last and would overwrite them.
 */
type TextRecord = Omit<Extract<ImportRecord, { kind: 'text' }>, 'kind' | 'reference' | 'at' | 'text'>;

/** A text of the patient, or why it stays behind. An empty one is nothing. */
export function* textRecord(
  reference: string,
  what: string,
  day: string | null,
  text: string,
  more: TextRecord = {},
): Converted {
  const clean = cleanText(text);
  if (!clean) return;
  // `what` serves only the notice about an undated text and doesn't appear in the record.
  if (day) yield { kind: 'text', reference, at: `${day} 00:00:00`, text: clean, ...more };
  else yield leftOut('undated', what, clean);
}

/**
 * The first line, cut to 80 characters, lets a reader recognise the paper. Splitting gives at
 * least one element even for an empty text, hence the `!`.
 */
const leftOut = (because: LeftOutReason, what: string, text: string): LeftOut => ({
  kind: 'left-out',
  because,
  what: `${what} ${text.split('\n')[0]!.slice(0, 80)}`.trim(),
});

/**
 * The day of creation wins, and the document's own day fills in when the first can't be read. Null
 * makes `textRecord` leave the paper out.
 */
const dayOf = (row: StagedRow) => importDay(row.date_creation) ?? importDay(row.date_document);

export function* certificate(db: Database, row: StagedRow, context: TemplateContext, ref: string): Converted {
  const [type] = rowsOf(db, 'certificattype', 'id_certificattype', row.TYPE_ID_ ?? null);
  const name = valueText(type?.nom);
  const [long] = rowsOf(db, 'certificats_texte', 'id_certificat', row.id_certificat ?? null);
  // The separate text table goes before the row's own column. Placeholders are filled before the
  // text is compared with the type's name below.
  const template = cleanText(
    fillTemplate(textOrRtf(long?.texte_wp) || textOrRtf(row.texte_wp), row, context),
  );
  // Only the last seven digits of the id tell the type, so that 10000008 counts as type 8. A
  // missing id becomes 0, which none of the cases in `certificateByType` names.
  const typeId = Number(recordId(row.TYPE_ID_) ?? 0) % 10_000_000;
  // The rules by type number apply only when `certificattype` has no row for the id.
  const text = type ? template : (certificateByType(typeId, row, template) ?? template);
  // True when the name needs no line of its own: it is empty, says just "certificat", or already
  // begins the text.
  const isNamed = !name || /^certificat$/i.test(name) || startsWith(text, name);
  yield* textRecord(
    ref,
    'Certificat',
    dayOf(row),
    text ? joinLines([isNamed ? '' : name, text]) : certificateVariables(row, typeId, name),
    { isLetter: true, countedAs: 'certificates' },
  );
}

const startsWith = (text: string, start: string) => fold(text).startsWith(fold(start));
const variable = (row: StagedRow, number: number) => row[`texte_var_${number}`];

/** What the workbooks have of a certificate, whose types differ in where their text stands. */
function certificateByType(type: number, row: StagedRow, template: string): string | null {
  // The first variable is the whole text for type 8, and the last resort for the types that no
  // case names.
  const first = textOrRtf(variable(row, 1));
  const second = textOrRtf(variable(row, 2));
  if (type === 8) return first || template;
  // The second variable goes above the template, unless the template already begins with it.
  if (type === 11) return second && !startsWith(template, second) ? joinLines([second, template]) : template;
  if (type === 9) return template;
  if (type === 5) return drivingLicence(row);
  // Here the content is an amount: 45.5 prints as `Montant : 45,50 €`. A zero, negative or
  // unreadable amount leaves only the heading.
  if (type === 13) {
    const amount = numberValue(variable(row, 47)) ?? 0;
    return joinLines(['Certificat', amount > 0 ? `Montant : ${amount.toFixed(2).replace('.', ',')} €` : '']);
  }
  return template || first;
}

function drivingLicence(row: StagedRow): string {
  // Unreadable and negative values become 0, which the lines below treat as not measured and don't
  // print.
  const above = (number: number) => Math.max(numberValue(variable(row, number)) ?? 0, 0);
  const [size, weight, pulse] = [above(18), above(19), above(42)];
  // Blanks go first, so that `120 / 80` passes the check below as `120/80`. Anything that isn't
  // two numbers of two or three digits is not printed.
  const pressure = valueText(variable(row, 43)).replace(/\s/g, '');
  // This variable is printed as treatment only if it isn't a bare number.
  const treatment = textOrRtf(variable(row, 1));
  // Variable 69 serves when 74 is empty. Mixed separators are evened out below: `A B;C` prints as
  // `A, B, C`.
  const categories = valueText(variable(row, 74)) || valueText(variable(row, 69));
  return joinLines([
    'Certificat médical — permis de conduire',
    labelled('Conclusion', valueText(variable(row, 68))),
    labelled('Catégories', categories.split(/[\s,;]+/).join(', ')),
    [size && `Taille : ${size} cm`, weight && `${size ? 'poids' : 'Poids'} : ${weight} kg`]
      .filter(Boolean)
      .join(', '),
    /^\d{2,3}\/\d{2,3}$/.test(pressure) ? `Tension artérielle : ${pressure}` : '',
    pulse ? `Pouls : ${pulse}` : '',
    /^(0|faux|false)?$/i.test(valueText(variable(row, 65))) ? '' : 'Port de verres correcteurs',
    labelled('Antécédents', textOrRtf(variable(row, 4))),
    ...[5, 15].map((number) => textOrRtf(variable(row, number))),
    numberValue(treatment) === null ? labelled('Traitement', treatment) : '',
  ]);
}

/** A certificate without a written text is rebuilt from the fields that were filled in. */
function certificateVariables(row: StagedRow, type: number, name: string): string {
  const fields = certificateFields[type] ?? [];
  const known = new Set(fields.map(([number]) => number));
  // Filled variables that have no label for this type are still kept, together on one line. Bare
  // flags such as `0` or `vrai` are dropped, since they say nothing without a label, and so is
  // text without a letter or digit.
  const others = Array.from({ length: 124 }, (_, index) => index + 1)
    .filter((number) => !known.has(number))
    .map((number) => textOrRtf(variable(row, number)))
    .filter((text) => /[\p{L}\d]/u.test(text) && !/^(0|1|faux|vrai|true|false)$/i.test(text));
  const lines = fields.map(([number, label]) => labelled(label, textOrRtf(variable(row, number))));
  const content = joinLines([...lines, others.length ? `Autres: ${others.join(' · ')}` : '']);
  // With no content the result is an empty string and not a lone heading, so that `textRecord`
  // yields nothing.
  return content && joinLines([name || 'Certificat', content]);
}

export function* letter(
  db: Database,
  row: StagedRow,
  context: TemplateContext,
  reference: string,
): Converted {
  const [long] = rowsOf(db, 'lettres_texte', 'id_lettre', row.id_lettre ?? null);
  // The first column with text wins, and the separate text table comes last.
  const source =
    [row.text_lettre2_, row.text_lettre_, row.texte_lettre, long?.texte_wp].map(textOrRtf).find(Boolean) ??
    '';
  const [first, second] = [valueText(row.Medecin_Nom), valueText(row.MED2_NOM)];
  // An id is enough to count as a recipient, even if no name was stored with it.
  const hasRecipient = first || second || recordId(row.MEDECIN_ID_) || recordId(row.MED2_ID);
  // Only a letter with neither recipient nor filled-in text is left out here. With a recipient the
  // template is filled and goes on as a letter.
  if (!hasRecipient && isUnfilled(source)) {
    yield leftOut('unfilled-template', 'Lettre', valueText(row.description) || source);
    return;
  }
  const text = cleanText(fillTemplate(source, row, context));
  if (!text) return;
  const { owner } = context;
  // A doctor in the second field is a copy if there is a first one. Alone, he is the recipient,
  // unless he is the owner, who is then labelled as the doctor.
  const head =
    first || recordId(row.MEDECIN_ID_)
      ? joinLines([labelled('Destinataire', first), labelled('Copie', second)])
      : labelled(namesPerson(second, owner?.firstname, owner?.lastname) ? 'Médecin' : 'Destinataire', second);
  yield* textRecord(reference, 'Lettre', dayOf(row), joinBlocks([head, text]), { isLetter: true });
}

export function* operativeReport(row: StagedRow, reference: string): Converted {
  const text = textOrRtf(row.Compte_rendu) || textOrRtf(row.intervention_1);
  // An empty text must stay empty here, as the heading alone would pass for content in
  // `textRecord`.
  yield* textRecord(reference, 'Compte rendu', dayOf(row), text && `Compte rendu opératoire\n\n${text}`, {
    isLetter: true,
  });
}

/** A list of medicines, or a text where it was written freely. */
export function* medication(db: Database, row: StagedRow, patient: StagedRow, ref: string): Converted {
  const lines = rowsOf(db, 'nn_ordonnance', 'TRAITEMENT_ID_', row.id_ordonnances ?? null);
  const free = textOrRtf(row.Texte_libre);
  const remark = labelled('Remarque', textOrRtf(row.Remarque));
  const day = dayOf(row);
  const number = accidentNumber(row.Num_accident);
  const date = importDay(row.date_accident);
  const expiry = comingDay(row.date_expiration);
  // Both outcomes below, the list and the text, carry the same expiry and accident. `accident` is
  // set if either its number or its date is known.
  const more = {
    validUntil: expiry && `${expiry} 00:00:00`,
    accident: number || date ? { number, date } : undefined,
  };
  // Free text rules out a structured list. The prescription then becomes a text, to which the
  // medicines are added by name.
  const medicines = free ? [] : lines.flatMap((line) => medicineLine(db, line) ?? []);
  if (medicines.length) {
    // Lines that `medicineLine` can't turn into a medicine keep their dosage in the attached text
    // instead of vanishing.
    const nameless = lines.filter((line) => !medicineLine(db, line)).map((line) => valueText(line.posologie));
    // An undated list is placed on the birth day, or on `FIRST_DAY` if that is unknown or not
    // later. Days written year first compare correctly as strings. `isDateUnknown` marks the day
    // as a substitute.
    const birth = plausibleDay(patient.date_naissance);
    yield {
      kind: 'medicines',
      reference: ref,
      // Before everything else that is known of the patient.
      at: `${day ?? (birth && birth > FIRST_DAY ? birth : FIRST_DAY)} 00:00:00`,
      lines: medicines,
      attachedText: joinBlocks([joinLines(nameless), remark]) || null,
      isDateUnknown: !day,
      ...more,
    };
    // Without this return the same prescription would come a second time as a text.
    return;
  }
  // Medicines that the free text already mentions are not repeated. Case is folded on both sides
  // before the search.
  const named = lines
    .filter(({ nom }) => !free || !fold(free).includes(fold(valueText(nom))))
    .map((line) => [line.nom, line.posologie].map(valueText).filter(Boolean).join(' — '));
  const text = joinBlocks([free, joinLines(named), remark, accidentLine(number, date)]);
  yield* textRecord(ref, 'Ordonnance', day, text, { isAnalysis: true, ...more });
}

const FIRST_DAY = '1900-01-01';

/**
 * The number 123 without a date gives `Accident du travail n° 123`. With neither part the line is
 * empty.
 */
const accidentLine = (number: string | null, date: string | null) =>
  number || date
    ? ['Accident du travail', number && `n° ${number}`, date && `du ${printed(date)}`]
        .filter(Boolean)
        .join(' ')
    : '';

/** Prescriptions of tests, care and advice, whose columns mean another thing with each service. */
export function* servicePrescription(
  db: Database,
  row: StagedRow,
  { owner }: TemplateContext,
  ref: string,
): Converted {
  const remark = textOrRtf(row.remarque);
  const text = textOrRtf(row.texte);
  const profile = valueText(row.mam2_d_11);
  const day = importDay(row.date) ?? importDay(row.date_rapport);
  const service = valueText(row.service_radio).toLowerCase();
  // Referrals read their columns differently and are flagged as letters, so they leave before the
  // general headings.
  if (service === 'transfert') {
    yield* referral(db, row, { owner, text, remark, day, ref });
    return;
  }
  // The first element is the heading and the others are content. They are kept apart so that a
  // heading without content can be told from a real prescription.
  const [heading, ...parts] = ((): string[] => {
    if (service === 'biologie_medicale') return ['', labelled('Profil', profile), remark, text];
    if (service === 'kinesitherapie') {
      const course = [
        labelled('Depuis', valueText(row.mam_g_1)),
        labelled('Fréquence', valueText(row.mam_d_1)),
      ];
      // The remark holds what is prescribed and the profile replaces it when empty, while `texte`
      // is the diagnosis. The next services follow the same pattern under other labels.
      return ['Kinésithérapie', remark || profile, labelled('Diagnostic', text), joinLines(course)];
    }
    if (service === 'imagerie_medicale')
      return ['Imagerie médicale', remark || profile, labelled('Renseignements cliniques', text)];
    if (service === 'soins_domicile')
      return ['Soins infirmiers à domicile', remark || profile, labelled('Indication', text)];
    // Dietetics comes under the same service and is recognised only by words in the remark or the
    // profile.
    if (service === 'orthophonie')
      return [
        /diét|diet|nutrition/i.test(`${remark} ${profile}`) ? 'Diététique' : 'Orthophonie',
        remark || profile,
        text,
      ];
    // An unknown or empty service ends here, where `mam_g_3` is taken as the recipient.
    return ['Prescription', labelled('Destinataire', valueText(row.mam_g_3)), remark || profile, text];
  })();
  const content = joinBlocks(parts);
  // `fournisseur` is read as an expiry day for laboratory tests alone.
  const expiry = service === 'biologie_medicale' ? comingDay(row.fournisseur) : null;
  yield* textRecord(ref, 'Prescription', day, content && joinBlocks([heading, content]), {
    isAnalysis: true,
    validUntil: expiry && `${expiry} 00:00:00`,
  });
}

export const scanName = (cell: string | null | undefined): string | null => {
  // `0012ab3f.jpg` gives `0012AB3F.JPG`, while ordinary text gives null. The upper case is needed
  // because `referral` compares the name with `upper(texte)`.
  const name = valueText(cell).toUpperCase();
  return /^[0-9A-F]{8}\.(BMP|JPE?G)$/.test(name) ? name : null;
};

function* referral(
  db: Database,
  row: StagedRow,
  {
    owner,
    text,
    remark,
    day,
    ref,
  }: { owner: StagedRow | undefined; text: string; remark: string; day: string | null; ref: string },
): Converted {
  const scan = scanName(text);
  const isToOwner = namesPerson(row.mam_g_3, owner?.firstname, owner?.lastname);
  // The text isn't part of this test, because it may be no more than the name of a scan.
  const saysNothing = !remark && !valueText(row.mam2_d_11) && !valueText(row.mam_g_4);
  const companion = scan
    ? db.value`SELECT 1 FROM own_radio
        WHERE PATIENT_ID_ = ${row.PATIENT_ID_} AND upper(texte) = ${scan} AND DA_OWNER = ${row.DA_OWNER}`
    : undefined;
  // It only accompanies a scanned document, which comes by itself.
  if (companion && isToOwner && saysNothing) return;
  // A bare salutation or a row of dots and dashes doesn't count as written text. Neither does a
  // scan's name, which gets its own line below.
  const written = scan || /^(cher confr[èe]re[\s,.]*|[.\s-]*)$/i.test(text) ? '' : text;
  // A referral to the owner himself that has no scan, text or remark carries nothing to import.
  if (isToOwner && saysNothing && !scan && !written) return;
  const recipient = joinLines([
    labelled('Destinataire', valueText(row.mam_g_3)),
    blockText(row.mam_d_3),
    labelled('Spécialité', valueText(row.mam_g_4)),
  ]);
  const content = joinBlocks([recipient, written, remark, scan && `Document scanné : ${scan}`]);
  yield* textRecord(ref, 'Transfert', day, content && joinBlocks(["Demande d'avis spécialisé", content]), {
    isLetter: true,
    countedAs: 'referrals',
  });
}

/**
 * The empty heading is deliberate data: `??` in `formPrescription` keeps it, so that laboratory
 * tests print without a heading, while a type that isn't listed gets "Prescription".
 */
const formHeadings: Record<string, string> = {
  kinesitherapie: 'Kinésithérapie',
  imagerie_medicale: 'Imagerie médicale',
  soins_domicile: 'Soins infirmiers à domicile',
  orthophonie: 'Orthophonie',
  transfert: "Demande d'avis spécialisé",
  biologie_medicale: '',
};

/** A prescription that was written on a form. */
export function* formPrescription(row: StagedRow, reference: string): Converted {
  const type = valueText(row.type_prescription).toLowerCase();
  const isReferral = type === 'transfert';
  const heading = formHeadings[type] ?? 'Prescription';
  const doctor = valueText(row.medecin_nom);
  const address = blockText(row.medecin_adresse);
  const text = textOrRtf(row.txt_prescription);
  // Compares regardless of case and of how blanks and line breaks are set.
  const same = (one: string, other: string) =>
    fold(one).replace(/\s+/g, ' ') === fold(other).replace(/\s+/g, ' ');
  const title = valueText(row.Titre);
  // A title that only repeats another part is not printed again. The address counts for referrals
  // alone, because other prescriptions don't print it.
  const isRepeated = [heading, doctor, text, ...(isReferral ? [address] : [])].some((other) =>
    same(title, other),
  );
  const recipient = isReferral
    ? joinLines([
        labelled('Destinataire', [doctor, valueText(row.medecin_fonction)].filter(Boolean).join(' — ')),
        address,
      ])
    : '';
  const number = accidentNumber(row.num_at);
  const date = importDay(row.date_at);
  const main = joinBlocks([recipient, isRepeated ? '' : title, text]);
  const further = joinBlocks([
    labelled('Renseignements', textOrRtf(row.txt_renseignement)),
    labelled('Diagnostic', textOrRtf(row.txt_diagnostic)),
    physiotherapy(row),
    labelled('Remarques', textOrRtf(row.QUA_Remarques)),
    isReferral ? '' : labelled('Médecin', doctor),
    accidentLine(number, date),
  ]);
  // This has to come before the heading and the note on home sampling are added, as either would
  // make an empty form look filled.
  if (!main && !further) return;
  const atHome = type === 'biologie_medicale' && isTrueCell(row.prise_sang_domicile);
  const expiry = comingDay(row.date_expiration);
  yield* textRecord(
    reference,
    heading || 'Prescription',
    dayOf(row),
    joinBlocks([heading, main, atHome ? 'Prélèvement à domicile' : '', further]),
    {
      ...(isReferral ? { isLetter: true, countedAs: 'referrals' } : { isAnalysis: true }),
      validUntil: expiry && `${expiry} 00:00:00`,
    },
  );
}

function physiotherapy(row: StagedRow): string {
  // A code without a known label is printed as it stands, so that it isn't lost. An empty code and
  // `0` both give an empty string.
  const label = (column: string) => {
    const code = valueText(row[column]);
    return code && code !== '0' ? (kineLabels[column]?.[code] ?? code) : '';
  };
  const above = (column: string) => Math.max(numberValue(row[column]) ?? 0, 0);
  // Three fields may name the same part of the body, and the `Set` below prints it once.
  const parts = ['KINE_corps1', 'KINE_corps2', 'KINE_corps3'].map(label).filter(Boolean);
  return joinLines([
    label('KINE_type_ordonnace'),
    label('KINE_type_traitement'),
    labelled('Pathologie', label('KINE_pathologie')),
    labelled("Date de l'intervention", printed(row.KINE_date_inter)),
    labelled('Traitement', label('KINE_traitement')),
    labelled('Parties du corps', [...new Set(parts)].join(', ')),
    above('KINE_nombre') ? `Nombre de séances : ${above('KINE_nombre')}` : '',
    above('KINE_frequence') ? `Fréquence : ${above('KINE_frequence')} séances / semaine` : '',
    isTrueCell(row.KINE_frais_deplacement) ? 'Traitement à domicile (ZD10)' : '',
  ]);
}
