/*
 * Defines the fields of a parking card request and the rule that keeps its driving restrictions
 * consistent. The list runs from the request to the medical certificate and then to driving, where
 * a group of fields depends on the permisConduire tick. Two detail lines in that group have a
 * narrower condition of their own. After a change, derive compares the new state with the previous
 * one and returns just the fields to reset.
 */
import { text } from '../../../screen-text.ts';
import { area, details, flag, history, line } from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';
import { clearable, requestDate, requestNoMatricule, when, yesNo } from '../../forms/request-fields.ts';

/**
 * The label of typeDemande is looked up under a key of another form, demandeProtocoleCnsModal, so
 * changing that text has an effect beyond this form. The four aide ticks are independent, so
 * several aids can be recorded together.
 */
export const form: FormDef = {
  fields: [
    requestDate,
    clearable('typeDemande', text('demandeProtocoleCnsModal.demande', 'Type de demande'), {
      heading: text('demandeCarteStationnementModal.demandeSection', 'Demande'),
      meaning: 'Type of request',
      options: [
        { value: 'obtention', label: text('demandeCarteStationnementModal.obtention', 'Obtention') },
        {
          value: 'renouvellement',
          label: text('demandeCarteStationnementModal.renouvellement', 'Renouvellement'),
        },
      ],
    }),
    line('lieuNaissance', text('demandeCarteStationnementModal.lieuNaissance', 'Lieu de naissance'), {
      meaning: 'Place of birth',
    }),
    yesNo(
      'incapableMarcher',
      text('demandeCarteStationnementModal.incapableMarcher', 'Le requérant est incapable de marcher'),
      {
        heading: text('demandeCarteStationnementModal.certificatSection', 'Certificat médical'),
        meaning: 'The applicant cannot walk',
      },
    ),
    flag('aideCanne', text('demandeCarteStationnementModal.aideCanne', 'Se déplace avec une canne'), {
      meaning: 'Walks with a cane',
    }),
    flag(
      'aideBequilles',
      text('demandeCarteStationnementModal.aideBequilles', 'Se déplace avec des béquilles'),
      { meaning: 'Walks with crutches' },
    ),
    flag(
      'aideCadreMarche',
      text('demandeCarteStationnementModal.aideCadreMarche', 'Se déplace avec un cadre de marche'),
      { meaning: 'Walks with a frame' },
    ),
    flag(
      'aideFauteuilRoulant',
      text('demandeCarteStationnementModal.aideFauteuilRoulant', 'Se déplace en fauteuil roulant'),
      { meaning: 'Uses a wheelchair' },
    ),
    yesNo('aveugle', text('demandeCarteStationnementModal.aveugle', 'Le requérant est aveugle'), {
      meaning: 'The applicant is blind',
    }),
    area('antecedents', history, { rows: [3, 8], meaning: 'Medical history' }),
    flag(
      'permisConduire',
      text('demandeCarteStationnementModal.permisConduire', 'Titulaire d’un permis de conduire'),
      { meaning: 'Holds a driving licence' },
    ),
    ...when(
      (state) => state.permisConduire,
      [
        yesNo(
          'aptitudeConduite',
          text('demandeCarteStationnementModal.aptitudeConduite', 'Apte à conduire'),
          { isNested: true, meaning: 'Fit to drive' },
        ),
        flag(
          'restrictionAucune',
          text('demandeCarteStationnementModal.restrictionAucune', 'Aucune restriction'),
          { isNested: true, meaning: 'No restriction' },
        ),
        flag(
          'restrictionBoiteAutomatique',
          text('demandeCarteStationnementModal.restrictionBoiteAutomatique', 'Boîte automatique'),
          { isNested: true, meaning: 'Automatic gearbox' },
        ),
        flag(
          'restrictionAutres',
          text('demandeCarteStationnementModal.restrictionAutres', 'Autres restrictions'),
          { isNested: true, meaning: 'Other restrictions' },
        ),
        line('restrictionAutresDetails', details, {
          isNested: true,
          // A flag can serve as the condition itself, since it is either ticked or not.
          shownIf: (state) => state.restrictionAutres,
          meaning: 'The other restrictions',
        }),
        yesNo(
          'avisComplementaire',
          text('demandeCarteStationnementModal.avisComplementaire', 'Avis complémentaire conseillé'),
          { isNested: true, meaning: 'Further opinion advised' },
        ),
        line('avisComplementaireDetails', details, {
          isNested: true,
          // A yesNo field holds its answer as text, so it has to be compared with 'oui'. Testing
          // it for truth alone would accept any non-empty answer.
          shownIf: (state) => state.avisComplementaire === 'oui',
          meaning: 'Details of the further opinion',
        }),
      ],
    ),
  ],
  // restrictionAucune and the two other restrictions exclude each other, and the box ticked last
  // wins. With restrictionBoiteAutomatique on, ticking restrictionAucune returns false for both
  // others; ticking restrictionAutres after that returns { restrictionAucune: false }. The text in
  // restrictionAutresDetails is not among the fields reset.
  derive(next, previous): FormState {
    // Holds only for the step from unticked to ticked. The new state alone cannot tell which box
    // came last, and unticking a box must not reset another.
    const isNewlyTicked = (name: string) => next[name] && !previous[name];
    // Tested first, so if a single change ticks restrictionAucune together with a restriction,
    // restrictionAucune is the one that stays.
    if (isNewlyTicked('restrictionAucune'))
      return { restrictionBoiteAutomatique: false, restrictionAutres: false };
    // The two restrictions do not clear each other, so both can be on. An empty object means that
    // nothing else has to change.
    return ['restrictionBoiteAutomatique', 'restrictionAutres'].some(isNewlyTicked)
      ? { restrictionAucune: false }
      : {};
  },
  notice: requestNoMatricule,
};
