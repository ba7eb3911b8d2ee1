/*
 * Acts on what the composer of one doctor and patient holds: empties it, saves it as a template or
 * a chronic treatment, or checks its medicines. Each action looks the composer up from the host it
 * is given and reads the state once, at the click. Nothing here subscribes to the composer, so an
 * opened dialog keeps the content that it was opened with.
 */
import i18next from 'i18next';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import type { TemplateKind } from '#shared/prescriptions/templates.ts';
import { type InputOf, makeRequest, type Name } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { RequestKey } from '../../data/request-key.ts';
import type { ActionHost } from '../../record/extension-points.ts';
import { ChronicTreatmentListModal } from '../../record/fixed-data/chronic-list-modal.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { VidalCheckModal } from '../check/check-dialog.tsx';
import { editedTemplate } from '../templates/edited-template.ts';
import { withTypedAdded } from './selection.ts';
import { composerOf, emptyContent } from './store.ts';

/* The history's actions on what the composer holds. */

export async function clearInputs({ doctor, patientId }: ActionHost) {
  const question = {
    title: i18next.t('composer.clearQuestion', 'Effacer l’ordonnance en cours ?'),
    message: i18next.t(
      'composer.clearMessage',
      'Le texte, les médicaments et les analyses saisis seront perdus.',
    ),
    yes: i18next.t('composer.clear', 'Effacer'),
  };
  // The composer is looked up only after the answer, and a refusal leaves it untouched.
  if (await confirm(question)) composerOf(doctor, patientId).set(emptyContent);
}

/**
 * Shared by all calls of `addPrescriptionTemplate`, so it outlives a single click.
 */
const newTemplate = new RequestKey();

/** The new template opens for editing, so that it gets its name at once. */
export async function addPrescriptionTemplate({ doctor, patientId }: ActionHost) {
  const { state, text } = composerOf(doctor, patientId);
  const name = i18next.t('templates.new', 'Nouveau modèle');
  // Sends the template, then marks it as being edited under its kind and the id that comes back,
  // such as `text-12`. If the request fails, the await throws and nothing is marked.
  const add = async <Of extends Name>(kind: TemplateKind, operation: Of, input: InputOf<Of>) => {
    const send = (key: string) => makeRequest(operation, input, doctor, key);
    editedTemplate.set(`${kind}-${await newTemplate.create([operation, input, doctor], send)}`, true);
  };
  const blocks = namedBlocks(state.blocks);
  // Only the open tab counts. With the text tab open and just spaces in it, the error below is
  // thrown even if medicines are entered in the other tab.
  if (state.tab === 'text' && text.trim())
    await add('text', 'add-prescription-template-text', { name, text });
  else if (state.tab === 'medications' && blocks.length)
    await add('medicaments', 'add-prescription-template-medicaments', { name, blocks });
  else if (state.tab === 'analyses' && state.analyses.length)
    await add('analyses', 'add-prescription-template-analyses', { name, blocks: [...state.analyses] });
  else
    throw new ExplainedError(
      i18next.t('templates.nothingToSave', 'Écrivez d’abord ce que le modèle doit contenir.'),
    );
}

export function saveAsChronicTreatment({ doctor, patientId, openDialog }: ActionHost) {
  const { state, text } = composerOf(doctor, patientId);
  // The list gets the medicines and the text together, whichever tab is open.
  const blocks = withTypedAdded(namedBlocks(state.blocks));
  openDialog((close) => (
    <ChronicTreatmentListModal patientId={patientId} content={{ blocks, text }} onClose={close} />
  ));
}

/**
 * Takes the blocks unfiltered, unlike the two actions above, which pass them through
 * `namedBlocks`.
 */
export function vidalCheck({ doctor, patientId, openDialog }: ActionHost) {
  const { blocks } = composerOf(doctor, patientId).state;
  openDialog((close) => <VidalCheckModal patientId={patientId} blocks={blocks} onClose={close} />);
}
