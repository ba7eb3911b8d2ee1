/*
 * Decides which instruction text goes with a place, and lists the ones that can be edited. The
 * doctor's own wording wins when there is one; otherwise a default is looked up by place, or built
 * from the slot for a text of a visit. The settings list and the instructions for the model share
 * that one lookup, which keeps a default shown to the doctor in step with the one a model gets.
 * Texts are translated at the moment of the call.
 */
import i18next from 'i18next';
import type { AiDictationSettings } from '#shared/ai/dictation.ts';
import type { FillSlot } from '#shared/ai/fill.ts';
import { text } from '../../data/text.ts';

/** An instruction that the doctor can put in his own words. */
export interface DictationInstructionEntry {
  /**
   * A key of `defaults` for the fixed places, or the number of a visit text written as a string.
   */
  id: string;
  /**
   * The translated heading of the group. The general instruction has an empty one, as it belongs
   * to none.
   */
  group: string;
  name: string;
  defaultText: string;
}

/** What a model is told about a block: the doctor's own words, or the default. */
export const instructionsFor = (
  { instructions: own }: Pick<AiDictationSettings, 'instructions'>,
  place: string,
  slot: FillSlot,
): { general: string; place: string } => ({
  general: own.general ?? defaultInstruction('general'),
  place: own[place] ?? defaultInstruction(place, slot),
});

/** Every instruction, in the order of the settings. `types` are the texts of a visit. */
export function instructionEntries(
  types: readonly { id: number; name: string; is_health_parameters: unknown }[],
): DictationInstructionEntry[] {
  const t = i18next.t;
  // Only for ids that have a row in `defaults`. It passes no slot, so another id would fall
  // through to the visit wording without a name to put in it.
  const entry = (id: string, group: string, name: string) => ({
    ...{ id, group, name },
    defaultText: defaultInstruction(id),
  });
  const visit = t('aiDictation.settings.groupVisit', 'La visite');
  const fixed = t('aiDictation.settings.groupFixed', 'Les données permanentes');
  const prescription = t('aiDictation.settings.groupPrescription', 'L’ordonnance');
  const forms = t('aiDictation.settings.groupForms', 'Les formulaires et les textes');
  // The visit texts keep the order in which they are given, between the general instruction and
  // the fixed places. A type with id 12 becomes "12", and its `is_health_parameters` flag selects
  // the wording for measured values.
  return [
    entry('general', '', t('aiDictation.settings.instructionGeneral', 'Pour tout ce qui est rempli')),
    ...types.map(({ id, name, is_health_parameters }) => ({
      ...{ id: String(id), group: visit, name },
      defaultText: defaultInstruction(String(id), {
        name,
        kind: is_health_parameters ? 'measurements' : 'text',
      }),
    })),
    entry('antecedents', fixed, t('aiDictation.places.antecedents', 'Antécédents')),
    entry('allergies', fixed, t('aiDictation.places.allergies', 'Allergies')),
    entry('medicines', prescription, t('aiDictation.places.medicines', 'Médicaments')),
    entry('labs', prescription, t('aiDictation.places.labs', 'Analyses')),
    entry('forms', forms, t('aiDictation.settings.instructionForms', 'Formulaires')),
    entry('text', forms, t('aiDictation.settings.instructionText', 'Textes commencés')),
  ];
}

function defaultInstruction(place: string, slot?: Pick<FillSlot, 'kind' | 'name'>): string {
  // `hasOwn` ignores names inherited from Object.prototype, so a place called `constructor` is not
  // mistaken for a row of the table.
  if (Object.hasOwn(defaults, place)) {
    const { key, french } = defaults[place]!;
    return i18next.t(key, french);
  }
  // Reached by places without a fixed default, such as the visit texts. Measurements get a general
  // sentence, and anything else gets one that names its own heading.
  return slot?.kind === 'measurements'
    ? i18next.t(
        'aiDictation.instructionDefaults.measures',
        'Les valeurs mesurées ou indiquées pendant cette visite.',
      )
    : i18next.t(
        'aiDictation.instructionDefaults.visit',
        'Ce qui a été dit pour « {{name}} », et rien de ce qui va dans une autre rubrique.',
        { name: slot?.name },
      );
}

/**
 * Holds keys and French text, not finished translations, so a change of language takes effect at
 * the next lookup. It may stand below the functions that use it, because they read it only when
 * called, after the module has loaded.
 */
const defaults: Record<string, ReturnType<typeof text>> = {
  general: text(
    'aiDictation.instructionDefaults.general',
    'Écrivez comme dans un dossier médical : des phrases courtes, une information par ligne, sans formules de politesse.',
  ),
  antecedents: text(
    'aiDictation.instructionDefaults.antecedents',
    'Les maladies, opérations et hospitalisations passées, avec l’année si elle a été dite. Les maladies de la famille aussi, avec le lien de parenté.',
  ),
  allergies: text(
    'aiDictation.instructionDefaults.allergies',
    'Les allergies et les intolérances, chacune avec sa réaction.',
  ),
  medicines: text(
    'aiDictation.instructionDefaults.medicines',
    'Les médicaments prescrits pendant cette visite, avec la dose, la fréquence et la durée. Pas le traitement en cours, sauf s’il est renouvelé.',
  ),
  labs: text('aiDictation.instructionDefaults.labs', 'Les analyses demandées pendant cette visite.'),
  forms: text(
    'aiDictation.instructionDefaults.forms',
    'Les champs dont la réponse a été donnée. Les autres restent vides.',
  ),
  text: text('aiDictation.instructionDefaults.text', 'La suite du texte, dans le même ton.'),
};
