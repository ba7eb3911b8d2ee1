/*
 * Defines the form for requesting prior authorisation of care abroad, and says which answers it
 * still lacks. The vocabulary supplies the kinds of treatment; kinds derives a name prefix from
 * each, and treatments derives four fields from each. Those fields and the problems check meet
 * only through the state, whose keys are the dotted field names, so a name changed in one place
 * must change in the other. The printed page reads the answers under the same names.
 */
import { text } from '../../../screen-text.ts';
import { area, choice, choices, day, flag, icd10, line, select } from '../../forms/fields.ts';
import type { Field, FormDef, FormState } from '../../forms/form-def.ts';
import { prescribedOn, remarks } from '../../forms/prescription-fields.ts';
import { unanswered } from '../../forms/request-fields.ts';
import {
  attestationHeading,
  attestations,
  durationOf,
  heavyEquipmentList,
  transferAbroadTitle,
  transferDurationUnits,
  transferTreatmentKinds,
} from './vocabulary.ts';

/**
 * Heading of the whole group, given only to the first kind's box.
 */
const nature = text('demandeTransfertEtrangerModal.nature', '5) Nature du traitement');

/**
 * Short names for what is lacking, which problems passes on to unanswered.
 */
const missing = {
  provider: text('demandeTransfertEtrangerModal.missingPrestataire', 'prestataire'),
  diagnosis: text('demandeTransfertEtrangerModal.missingDiagnostic', 'diagnostic'),
  treatment: text('demandeTransfertEtrangerModal.missingTraitement', 'nature du traitement'),
  duration: text('demandeTransfertEtrangerModal.missingDuree', 'durée du traitement'),
  attestation: text('demandeTransfertEtrangerModal.missingAttestation', 'attestation'),
};

/**
 * Prefixes such as 'traitements.consultation', in the order of the vocabulary.
 */
const kinds = Object.keys(transferTreatmentKinds).map((key) => `traitements.${key}`);

/**
 * Object.values here and Object.keys in kinds walk the same object in the same order, so kinds[at]
 * belongs to the label at hand and the non-null assertion holds. Five kinds give twenty fields.
 */
const treatments = Object.values(transferTreatmentKinds).flatMap((label, at): Field[] => {
  const path = kinds[at]!;
  // Ties the start, duration and unit of a kind to its box. The state is looked up by the whole
  // dotted name, not by walking nested objects.
  const shownIf = (state: FormState) => state[`${path}.selected`];
  return [
    flag(`${path}.selected`, label, { heading: at ? undefined : nature }),
    day(`${path}.dateDebut`, text('demandeTransfertEtrangerModal.dateDebut', 'Début prévu (si connu)'), {
      shownIf,
      isNested: true,
      means: 'next',
      after: 'createdAt',
    }),
    line(`${path}.duree`, text('actForms.duration', 'Durée'), {
      shownIf,
      clean: durationOf,
      isRequired: true,
      isNested: true,
      isHalf: true,
    }),
    select(`${path}.intervalle`, text('actForms.unit', 'Intervalle'), {
      shownIf,
      options: transferDurationUnits,
      isRequired: true,
    }),
  ];
});

export const form: FormDef = {
  title: transferAbroadTitle,
  fields: [
    prescribedOn,
    area(
      'prestataire',
      text(
        'demandeTransfertEtrangerModal.prestataire',
        '1) Nom, adresse et désignation précise du prestataire appelé à donner les soins à l’étranger',
      ),
      {
        isRequired: true,
        rows: [3, 8],
        meaning: 'Name, address and exact designation of the provider abroad',
      },
    ),
    icd10(
      'diagnosticIcd10',
      text('demandeTransfertEtrangerModal.diagnostic', '2) Diagnostic précis (CIM-10 ou plus récente)'),
      { isRequired: true },
    ),
    choices(
      'equipements',
      text(
        'demandeTransfertEtrangerModal.equipements',
        '3) Équipements médicaux et appareils hautement spécialisés et coûteux',
      ),
      { options: heavyEquipmentList },
    ),
    area(
      'equipementsAutres',
      text('demandeTransfertEtrangerModal.equipementsAutres', 'Autre équipement ou précisions'),
      {
        rows: [1, 5],
        meaning: 'Equipment needed that is not in the form’s list',
      },
    ),
    area(
      'motivation',
      text(
        'demandeTransfertEtrangerModal.motivation',
        '4) Motivation exposant les faits et critères justifiant le traitement',
      ),
      {
        rows: [3, 10],
        meaning: 'Facts and criteria that justify the treatment abroad',
      },
    ),
    flag('rapportMedicalAnnexe', text('demandeTransfertEtrangerModal.rapport', 'Rapport médical en annexe'), {
      meaning: 'A medical report is attached',
    }),
    ...treatments,
    flag(
      'ordonnanceTransportJointe',
      text(
        'demandeTransfertEtrangerModal.transportJoint',
        'Ordonnance médicale demandant un mode de transport autre que le transport public (jointe)',
      ),
      {
        heading: text('demandeTransfertEtrangerModal.transport', '6) Moyen de transport'),
        meaning: 'A prescription for transport other than public transport is attached',
      },
    ),
    choice('attestation', attestationHeading, {
      options: attestations,
      isRequired: true,
      meaning:
        'The doctor attests that the care cannot be given in Luxembourg in a medically acceptable time (a), can be given in Luxembourg (b), or continues a treatment started with the provider abroad (c)',
    }),
    remarks(),
  ],
  // Checks the provider, diagnosis, treatment, duration and attestation in that order. When no
  // kind is ticked, the complaint is tied to the first box, traitements.consultation.selected, and
  // the duration check receives an empty list. With consultation and cureThermale ticked, just
  // their two duree fields are checked, so a kind that isn't ticked is never asked for a duration.
  problems(state) {
    const chosen = kinds.filter((path) => state[`${path}.selected`]);
    return [
      ...unanswered(state, ['prestataire'], missing.provider),
      ...unanswered(state, ['diagnosticIcd10'], missing.diagnosis),
      ...(chosen.length ? [] : unanswered(state, [`${kinds[0]}.selected`], missing.treatment)),
      ...unanswered(
        state,
        chosen.map((path) => `${path}.duree`),
        missing.duration,
      ),
      ...unanswered(state, ['attestation'], missing.attestation),
    ];
  },
};
