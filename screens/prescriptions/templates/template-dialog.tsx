/*
 * Edits one template in a dialog, or deletes it. The template's lines are split into form values
 * by kind, the fields change those values, and saving goes through `useRecordEdit`, which gets the
 * rows the edit began from and the functions that read, write and describe them. When it merges in
 * newer rows, the form takes over both the merged values and those rows. Saving and deleting share
 * one mutation, so either one closes the dialog on success, blocks the buttons while it runs and
 * shows its error in the same place.
 */
import { Button, Checkbox, NativeSelect, Textarea, TextInput } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import { type TemplateCategory, templateKinds } from '#shared/prescriptions/templates.ts';
import { useRequest } from '../../data/operations.ts';
import { type DescribedField, useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SaveFailure } from '../../ui/pages/save-failure.tsx';
import type { EditedBlock } from '../composer/store.ts';
import { AnalysisLinesField } from '../lines/analysis-lines.tsx';
import { MedicationLinesField } from '../lines/medication-lines.tsx';
import {
  comparableAnalyses,
  comparableBlocks,
  shownAnalyses,
  shownBlocks,
  withKnownIds,
} from '../lines/versions.ts';
import { type Template, templateOf } from './use-templates.ts';

/**
 * Fills the fields of all three kinds whatever the template's own kind is, so the form has one
 * shape. A line of another kind adds an empty array, which `flatMap` drops: text lines "a" and "b"
 * give the text "a\nb", no blocks and no analyses.
 */
const valuesOf = ({ name, categoryId, withoutCheckboxes = false, lines }: Template) => ({
  name,
  categoryId,
  withoutCheckboxes,
  text: lines.flatMap((line) => ('textLine' in line ? line.label : [])).join('\n'),
  blocks: lines.flatMap((line) => ('block' in line ? line.block : [])) as readonly EditedBlock[],
  analyses: lines.flatMap((line) => ('analysis' in line ? line.analysis : [])),
});

type Values = ReturnType<typeof valuesOf>;

/**
 * Both the stored rows and the form's values must pass through this before they are compared. If
 * only one side did, a mere difference in form could count as a change.
 */
const comparable = (values: Values): Values => ({
  ...values,
  blocks: comparableBlocks(values.blocks),
  analyses: comparableAnalyses(values.analyses),
});

/**
 * The fields start from the template given at mounting and don't follow later changes of that
 * prop. The caller therefore needs a key per template, or another template would show the previous
 * one's values.
 */
export function TemplateDialog({
  template,
  categories,
  isNew,
  onClose,
}: {
  template: Template;
  categories: readonly TemplateCategory[];
  /** It was only just made of the composer's content, and goes again if this is cancelled. */
  isNew: boolean;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  const { kind, id } = template;
  // Kept as the very object the form started with, since `isChanged` compares by identity. Each
  // call of `set` makes a new object, so typing a letter and removing it again still counts as a
  // change.
  const [initial] = useState(() => valuesOf(template));
  // The rows the edit is based on and the values on screen are one state, because a merge has to
  // replace both at once. New values beside old rows would be compared with the wrong starting
  // point.
  const [{ begun, values }, setEdit] = useState({ begun: template, values: initial });
  // Builds on the latest state instead of the rendered one, so two changes before the next render
  // are both kept.
  const set = (changes: Partial<Values>) =>
    setEdit((edit) => ({ ...edit, values: { ...edit.values, ...changes } }));
  const { name, categoryId, text, withoutCheckboxes, analyses } = values;

  const labels = {
    name: t('templates.name', 'Nom'),
    categoryId: t('historyColumn.category', 'Catégorie'),
    text: t('composer.text', 'Texte'),
  };
  const shown: Record<string, DescribedField> = {
    name: { name: labels.name },
    categoryId: {
      name: labels.categoryId,
      // Searches the categories of all kinds. An id of null, or one that is no longer in the list,
      // shows as a dash.
      show: (id) => categories.find((each) => each.id === id)?.name ?? '—',
    },
    text: { name: labels.text, hasLines: true },
    blocks: { name: t('historyColumn.medications', 'Médicaments'), show: shownBlocks },
    analyses: { name: t('historyColumn.analyses', 'Analyses'), show: shownAnalyses },
  };
  const save = useRecordEdit(`update-prescription-template-${kind}`, {
    record: begun.rows,
    // Takes the same path from rows to values as the form does at its start, so stored and typed
    // values can be compared field by field.
    read: (rows) => comparable(valuesOf(templateOf(kind, rows))),
    // Blocks are matched with those of `begun`, not of the `template` prop, so that after a merge
    // the ids come from the rows just merged.
    write({ name, categoryId, text, withoutCheckboxes, blocks, analyses }) {
      const stored = begun.lines.flatMap((line) => ('block' in line ? line.block : []));
      const content = {
        text: { text, withoutCheckboxes },
        medicaments: { blocks: withKnownIds(blocks, stored) },
        analyses: { blocks: analyses },
      };
      // Only the content of the template's own kind is sent; the empty fields of the other two
      // kinds stay behind.
      return { id, name, categoryId, ...content[kind] };
    },
    describe: (field) => shown[field] ?? { name: field },
    // What is prescribed with one click must have been read as a whole.
    onMerged: (merged, rows) => setEdit({ begun: templateOf(kind, rows), values: merged }),
  });
  // Deleting needs just the id and skips the comparison with stored rows that a save goes through.
  const write = (action: 'save' | 'delete'): Promise<unknown> =>
    action === 'delete' ? request(`delete-prescription-template-${kind}`, { id }) : save(comparable(values));
  const { mutate, mutateAsync, isPending, error } = useMutation({ mutationFn: write, onSuccess: onClose });
  // For a new template the dialog stays open until the deletion has succeeded, and shows the error
  // if it fails. For an existing one it closes at once and the typed values are dropped.
  const cancel = () => (isNew ? mutate('delete') : onClose());
  const deleteLabel = t('commonButtons.delete', 'Supprimer');
  // The question names the template as it is stored, not as it may have been retyped in the form.
  // Nothing is deleted unless the answer is yes.
  const remove = async () =>
    (await confirm({
      title: t('templates.deleteQuestion', 'Supprimer ce modèle ?'),
      message: template.name,
      yes: deleteLabel,
    })) && mutate('delete');
  // A category stores its kind as a position in `templateKinds`: the kind at index 1 gets the
  // categories whose `template_type_id` is 1. Reordering that array would attach categories to the
  // wrong kind. With no category for the kind, the field is left out and `categoryId` keeps its
  // value.
  const ofKind = categories.filter(
    ({ template_type_id }) => template_type_id === templateKinds.indexOf(kind),
  );

  return (
    <Dialog size="form" title={t('templates.edit', 'Modifier le modèle')} onClose={cancel}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        // A list without lines would vanish from the column.
        isComplete={!!text.trim() || namedBlocks(values.blocks).length + analyses.length > 0}
        isChanged={values !== initial}
        isBusy={isPending}
        onSubmit={() => mutateAsync('save')}
        onCancel={cancel}
        beside={
          <Button variant="subtle" color="red" mr="auto" disabled={isPending} onClick={remove}>
            {deleteLabel}
          </Button>
        }
      >
        <SaveFailure error={error} />
        <TextInput
          data-autofocus
          required
          label={labels.name}
          value={name}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => set({ name: currentTarget.value })}
        />
        {ofKind.length > 0 && (
          <NativeSelect
            label={labels.categoryId}
            value={categoryId ?? ''}
            data={[
              { value: '', label: '—' },
              ...ofKind.map((each) => ({ value: String(each.id), label: each.name ?? '' })),
            ]}
            onChange={({ currentTarget }) => set({ categoryId: Number(currentTarget.value) || null })}
          />
        )}
        {kind === 'text' && (
          <>
            <Textarea
              autosize
              minRows={4}
              maxRows={16}
              label={labels.text}
              value={text}
              onChange={({ currentTarget }) => set({ text: currentTarget.value })}
            />
            <Checkbox
              label={t('templates.withoutCheckboxes', 'Afficher d’un seul tenant, sans cases à cocher')}
              checked={withoutCheckboxes}
              onChange={({ currentTarget }) => set({ withoutCheckboxes: currentTarget.checked })}
            />
          </>
        )}
        {kind === 'medicaments' && (
          <MedicationLinesField blocks={values.blocks} onChange={(changed) => set({ blocks: changed })} />
        )}
        {kind === 'analyses' && (
          <AnalysisLinesField analyses={analyses} onChange={(changed) => set({ analyses: [...changed] })} />
        )}
      </Form>
    </Dialog>
  );
}
