/*
 * Lists, for each kind of document, the few values that its history row shows. The entries are
 * plain data, built once when the module loads; the requests bring theirs from `requestSummaries`,
 * and the other kinds are written out here. Words that the forms also use, such as `from` and
 * `until`, are imported, so that both places keep the same label. The keys inside an entry are
 * arbitrary strings to the type checker, so a column that is renamed elsewhere has to be changed
 * here by hand.
 */
import { type Text, text } from '../../screen-text.ts';
import { extension, from, fromHour, hospitalization, mayGoOut, toHour, until } from '../forms/fields.ts';
import type { DocumentKind } from './kinds.ts';
import { requestSummaries } from './request-summaries.ts';

/**
 * What a history row shows of a document, by column or by path in its JSON: the value alone (true), the value after a
 * label (a ticked box shows only the label), or the name of a choice. It stands apart from the forms, so that the
 * history loads none of them.
 */
export type Summary = Record<string, true | Text | Record<string, Text>>;

/**
 * One object serves the six kinds that store their acts under `actes`, so a change to it shows in
 * all of them. The dot is a path: `label` is looked up inside `actes`.
 */
const acts: Summary = { 'actes.label': true };
/**
 * Spread into the imaging, physiotherapy and compression entries, whose rows carry the same two
 * columns. Both have a label because a bare number or date would not tell the reader that it
 * concerns an accident.
 */
const accident: Summary = {
  accident_number: text('prescriptionForms.accident', 'Accident'),
  accident_date: text('certificateTravailModal.accidentDate', 'Date de l’accident'),
};

/**
 * A kind may be left out, so a lookup can give undefined and the reader must allow for it. The
 * requests are spread last, so an entry of theirs would replace one written above for the same
 * kind. A nested record names the stored choices: an `aptitude` of `apte_reserve` shows "Apte sous
 * réserve". In `certTravail` two columns, `icd10_code` and `diagnosis_code`, stand under the same
 * label.
 */
export const summaries: Partial<Record<DocumentKind, Summary>> = {
  imagerie: { examen: true, ...accident },
  kine: {
    traitement: true,
    zk10_body_part: true,
    number: text('kineModal.sessions', 'Séances'),
    ...accident,
  },
  compression: { diagnostic_medical: true, ...accident },
  aidesVisuelles: {
    'lunettes.indicationMedicale': true,
    'lentilles.indicationMedicale': true,
    remarque: true,
  },
  sageFemme: acts,
  psycho: acts,
  ortho: acts,
  dietetique: acts,
  psychotherapie: acts,
  soinsInfirmiers: acts,
  rapportR1: { remarques: true },
  demandesTransfertEtranger: { diagnosticIcd10: true, prestataire: true },
  certTravail: {
    start_date_of_work_incapacity: from,
    end_date_of_work_incapacity: until,
    icd10_code: text('certificateTravailModal.diagnosis', 'Code diagnostic'),
    diagnosis_code: text('certificateTravailModal.diagnosis', 'Code diagnostic'),
    authorized_leave: mayGoOut,
    hospitalization: hospitalization,
    incident_date: text('certificateTravailModal.accident', 'Accident du travail'),
  },
  certFamiliales: {
    start_date_of_incapacity: from,
    end_date_of_incapacity: until,
    extension: extension,
    hospitalization: hospitalization,
  },
  certMaternite: {
    estimated_due_date: text('certificateMaterniteModal.estimatedDueDate', 'Date présumée de l’accouchement'),
  },
  certPresence: {
    consultation_from_hour: fromHour,
    consultation_to_hour: toHour,
    accompanied_by_name: text('certificatePresenceModal.accompaniedBy', 'Accompagné(e) de (nom-prénom)'),
  },
  certScolaire: {
    is_incap_work: text('certificateScolareModal.work', 'Travail'),
    is_incap_school: text('certificateScolareModal.school', 'École'),
    is_incap_sport: text('certificateScolareModal.sport', 'Sport'),
    is_incap_creche: text('certificateScolareModal.creche', 'Crèche'),
    is_incap_precoce: text('certificateScolareModal.precoce', 'Précoce'),
    is_incap_maison_relais: text('certificateScolareModal.maisonRelais', 'Maison relais'),
    other: text('certificateScolareModal.otherInputPlaceholder', 'Autre activité'),
    from_date: from,
    to_date: until,
    consultation_date: text('certificateScolareModal.consultation', 'Présence en consultation'),
  },
  certDriving: {
    avis_specialise: text('certificateDrivingLicenseModal.avisSpecialise', 'Avis spécialisé nécessaire'),
    restriction_lunettes: text('certificateDrivingLicenseModal.lunettes', 'Lunettes ou lentilles'),
    restriction_boite_auto: text('certificateDrivingLicenseModal.boiteAuto', 'Boîte automatique'),
    restriction_autres: text('certificateDrivingLicenseModal.autres', 'Autres restrictions'),
    aptitude: {
      apte: text('certificateDrivingLicenseModal.apte', 'Apte'),
      apte_reserve: text('certificateDrivingLicenseModal.apteReserve', 'Apte sous réserve'),
      inapte: text('certificateDrivingLicenseModal.inapte', 'Inapte'),
    },
    categorie_permis: true,
  },
  certForeigner: {
    patient_country_origin: text('certificateForeignerMedicalModal.countryOrigin', 'Pays d’origine'),
    meets_conditions: text('certificateForeignerMedicalModal.meets', 'Remplit les conditions'),
    does_not_meet_conditions: text(
      'certificateForeignerMedicalModal.doesNotMeet',
      'Ne remplit pas les conditions',
    ),
  },
  certCureMondorf: {
    cureRhumatismes: text('certificateCureMondorfModal.cureRhumatismes', 'Rhumatismes et rééducation'),
    cureStaseLymphoVeineuse: text(
      'certificateCureMondorfModal.cureStaseLymphoVeineuse',
      'Stase lympho-veineuse',
    ),
    cureVoiesRespiratoires: text('certificateCureMondorfModal.cureVoiesRespiratoires', 'Voies respiratoires'),
    cureFoieVoiesDigestives: text(
      'certificateCureMondorfModal.cureFoieVoiesDigestives',
      'Foie et voies digestives',
    ),
    pathologie: true,
  },
  certSchengen: {
    voyageDebut: text('certificateSchengenModal.voyageDebut', 'Départ'),
    voyageFin: text('certificateSchengenModal.voyageFin', 'Retour'),
    'medicaments.nomCommercial': true,
  },
  ...requestSummaries,
};
