/*
 * Defines the fields of a gynaecological cytology request, from sampling and insurance through
 * analyses, material and origin to vaccination and clinical context. The list consists largely of
 * independent ticks, and the links between fields are few. The insurance ticks are proposed from
 * the patient, vaccinAutrePreciser is shown with vaccinAutre, and derive keeps the two vaccination
 * answers from being on together. The page reads caisseCns again to decide whether the patient's
 * matricule is printed.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, details, flag, line } from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';
import { requestDate } from '../../forms/request-fields.ts';
import { isNonCnsInsured, samplingFields } from '../sample-fields.ts';

/**
 * A heading is set on the first field of a group, and the fields after it follow without one, so
 * moving origineVulvaire or analyseCytologieHpv down its group would move the heading as well.
 * Origins, analyses and materials are separate ticks, so several can be chosen in each group.
 * isPassing is set on grossesse, postPartum and allaitement, states that may no longer hold when
 * the document is read later. The label of grossesse is looked up under a key of the dermatology
 * form, so a new wording there shows here too.
 */
export const form: FormDef = {
  fields: [
    requestDate,
    ...samplingFields(false),
    flag('urgent', text('pathologyForms.urgent', 'Urgent'), { meaning: 'Urgent' }),
    flag('caisseCns', verbatim('CNS'), {
      isHalf: true,
      // This tick and caissePrivee are proposed from the same test with opposite results, so a
      // patient gets one of them and not both. They are proposals: derive does not link the two
      // ticks, so changing one by hand leaves the other as it was. The choice matters in print,
      // because the page drops the matricule when caisseCns is off.
      proposed: ({ patient }) => !isNonCnsInsured(patient),
    }),
    flag('caissePrivee', text('demandeCytoGynecoModal.caissePrivee', 'Caisse privée'), {
      // Must remain the exact opposite of the test on caisseCns. If only one of them were changed,
      // a patient could be proposed both insurers or neither.
      proposed: ({ patient }) => isNonCnsInsured(patient),
    }),
    line('numeroAffiliation', text('demandeCytoGynecoModal.numeroAffiliation', 'Numéro d’affiliation')),
    flag('analyseCytologieHpv', text('demandeCytoGynecoModal.analyseCytologieHpv', 'Cytologie et HPV'), {
      heading: text('demandeCytoGynecoModal.analyses', 'Analyses demandées'),
      meaning: 'Cytology and HPV',
    }),
    flag('analyseCytologie', text('demandeCytoGynecoModal.analyseCytologie', 'Cytologie'), {
      isHalf: true,
      meaning: 'Cytology',
    }),
    flag('analyseHpv', verbatim('HPV')),
    flag('analyseChlamydiaGonorrhoeae', verbatim('Chlamydia, N. gonorrhoeae')),
    flag('analyseMycoplasmaGenitalium', verbatim('Mycoplasma genitalium')),
    flag('analyseTrichomonasVaginalis', verbatim('Trichomonas vaginalis')),
    flag(
      'analyseCandidaVulvoVaginale',
      text('demandeCytoGynecoModal.analyseCandidaVulvoVaginale', 'Candidose vulvo-vaginale'),
      { meaning: 'Vulvovaginal candidiasis' },
    ),
    flag(
      'analyseVaginoseBacterienne',
      text('demandeCytoGynecoModal.analyseVaginoseBacterienne', 'Vaginose bactérienne'),
      { meaning: 'Bacterial vaginosis' },
    ),
    flag('analyseHerpesSimplex', verbatim('Herpes simplex')),
    flag(
      'materielFrottisThinprep',
      text('demandeCytoGynecoModal.materielFrottisThinprep', 'Frottis ThinPrep'),
      { heading: text('demandeCytoGynecoModal.materiel', 'Matériel'), meaning: 'ThinPrep smear' },
    ),
    flag(
      'materielFrottisConventionnel',
      text('demandeCytoGynecoModal.materielFrottisConventionnel', 'Frottis conventionnel'),
      { meaning: 'Conventional smear' },
    ),
    flag(
      'materielTubeAptimaVert',
      text('demandeCytoGynecoModal.materielTubeAptimaVert', 'Tube Aptima vert'),
      { meaning: 'Green Aptima tube' },
    ),
    flag(
      'materielTubeAptimaOrange',
      text('demandeCytoGynecoModal.materielTubeAptimaOrange', 'Tube Aptima orange'),
      { meaning: 'Orange Aptima tube' },
    ),
    flag('origineVulvaire', text('demandeCytoGynecoModal.origineVulvaire', 'Vulvaire'), {
      heading: text('demandeCytoGynecoModal.origine', 'Origine du prélèvement'),
      isHalf: true,
      meaning: 'Vulvar',
    }),
    flag('origineVaginal', verbatim('Vaginal')),
    flag('origineCervical', text('demandeCytoGynecoModal.origineCervical', 'Cervical'), {
      isHalf: true,
      meaning: 'Cervical',
    }),
    flag('origineEndocervical', text('demandeCytoGynecoModal.origineEndocervical', 'Endocervical'), {
      meaning: 'Endocervical',
    }),
    flag('origineEndometrial', text('demandeCytoGynecoModal.origineEndometrial', 'Endométrial'), {
      isHalf: true,
      meaning: 'Endometrial',
    }),
    flag('origineAnal', verbatim('Anal')),
    flag('originePenien', text('demandeCytoGynecoModal.originePenien', 'Pénien'), {
      isHalf: true,
      meaning: 'Penile',
    }),
    flag('origineUretral', text('demandeCytoGynecoModal.origineUretral', 'Urétral'), { meaning: 'Urethral' }),
    flag('origineBuccal', text('demandeCytoGynecoModal.origineBuccal', 'Buccal'), { meaning: 'Oral' }),
    flag('vaccinationHpvNon', text('demandeCytoGynecoModal.vaccinationHpvNon', 'Sans vaccination'), {
      heading: text('demandeCytoGynecoModal.vaccination', 'Vaccination HPV'),
      isHalf: true,
      meaning: 'Not vaccinated',
    }),
    flag('vaccinationHpvOui', text('demandeCytoGynecoModal.vaccinationHpvOui', 'Vaccination faite'), {
      meaning: 'Vaccinated',
    }),
    flag('vaccinGardasil9', verbatim('Gardasil 9'), { isHalf: true }),
    flag('vaccinAutre', text('demandeCytoGynecoModal.vaccinAutre', 'Autre vaccin'), {
      meaning: 'Other vaccine',
    }),
    line('vaccinAutrePreciser', details, { isNested: true, shownIf: (state) => state.vaccinAutre }),
    line(
      'dateDernieresRegles',
      text('demandeCytoGynecoModal.dateDernieresRegles', 'Date des dernières règles'),
      {
        heading: text('demandeCytoGynecoModal.contexte', 'Contexte clinique'),
        isFresh: true,
        meaning: 'Date of the last period',
      },
    ),
    flag('menopause', text('demandeCytoGynecoModal.menopause', 'Ménopause'), {
      isHalf: true,
      meaning: 'Menopause',
    }),
    flag('amenorrhee', text('demandeCytoGynecoModal.amenorrhee', 'Aménorrhée'), { meaning: 'Amenorrhoea' }),
    flag('traitementHormonal', text('demandeCytoGynecoModal.traitementHormonal', 'Traitement hormonal'), {
      meaning: 'Hormone treatment',
    }),
    flag('anovulatoire', text('demandeCytoGynecoModal.anovulatoire', 'Anovulatoire'), {
      isHalf: true,
      meaning: 'Anovulant',
    }),
    flag('sterilet', text('demandeCytoGynecoModal.sterilet', 'Stérilet'), { meaning: 'Coil' }),
    flag('grossesse', text('demandeAnapathDermatoModal.ctxMelGrossesse', 'Grossesse'), {
      isHalf: true,
      isPassing: true,
      meaning: 'Pregnancy',
    }),
    flag('postPartum', text('demandeCytoGynecoModal.postPartum', 'Post-partum'), {
      isPassing: true,
      meaning: 'Postpartum',
    }),
    flag('allaitement', text('demandeCytoGynecoModal.allaitement', 'Allaitement'), {
      isPassing: true,
      meaning: 'Breastfeeding',
    }),
    flag('remaniementCol', text('demandeCytoGynecoModal.remaniementCol', 'Remaniement du col'), {
      meaning: 'Cervical changes',
    }),
    flag('metrorragies', text('demandeCytoGynecoModal.metrorragies', 'Métrorragies'), {
      isHalf: true,
      meaning: 'Metrorrhagia',
    }),
    flag('leucorrhees', text('demandeCytoGynecoModal.leucorrhees', 'Leucorrhées'), {
      meaning: 'Leucorrhoea',
    }),
    flag('conisation', text('demandeCytoGynecoModal.conisation', 'Conisation'), { meaning: 'Conisation' }),
    flag('hysterectomieTotale', text('demandeCytoGynecoModal.hysterectomieTotale', 'Hystérectomie totale'), {
      meaning: 'Total hysterectomy',
    }),
    flag(
      'hysterectomieSubtotale',
      text('demandeCytoGynecoModal.hysterectomieSubtotale', 'Hystérectomie subtotale'),
      { meaning: 'Subtotal hysterectomy' },
    ),
    flag('laserotherapie', text('demandeCytoGynecoModal.laserotherapie', 'Lasérothérapie'), {
      isHalf: true,
      meaning: 'Laser therapy',
    }),
    flag('radiotherapie', text('demandeCytoGynecoModal.radiotherapie', 'Radiothérapie'), {
      meaning: 'Radiotherapy',
    }),
    flag('chimiotherapie', text('demandeCytoGynecoModal.chimiotherapie', 'Chimiothérapie'), {
      meaning: 'Chemotherapy',
    }),
    area('contexteCliniqueRemarques', text('demandeCytoGynecoModal.contexteCliniqueRemarques', 'Remarques'), {
      meaning: 'Remarks',
    }),
  ],
  // Makes the two vaccination ticks act as one answer with three states: yes, no or not stated.
  // With vaccinationHpvNon on, ticking vaccinationHpvOui returns { vaccinationHpvNon: false }, and
  // the reverse works the same way. The vaccine ticks take no part: choosing vaccinGardasil9 sets
  // neither answer, and switching to vaccinationHpvNon does not clear it.
  derive(next, previous): FormState {
    // The comparison with previous finds the box that was just ticked. Without it, a state with
    // vaccinationHpvOui already on would clear vaccinationHpvNon at once, and the user could never
    // switch to the other answer. If one change turns both on, this line returns first and
    // vaccinationHpvOui stays.
    if (next.vaccinationHpvOui && !previous.vaccinationHpvOui) return { vaccinationHpvNon: false };
    // Unticking a box gives an empty object, so both can be off and the question stays open
    // instead of turning into the opposite answer.
    return next.vaccinationHpvNon && !previous.vaccinationHpvNon ? { vaccinationHpvOui: false } : {};
  },
};
