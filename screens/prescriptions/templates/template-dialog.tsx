import { Alert, Button, Checkbox, NativeSelect, Textarea, TextInput } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import { type TemplateCategory, templateKinds } from '#shared/prescriptions/templates.ts';
import { useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { confirm } from '../../ui/confirm.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import type { EditedBlock } from '../composer/store.ts';
import { AnalysisLinesField } from '../lines/analysis-lines.tsx';
import { MedicationLinesField } from '../lines/medication-lines.tsx';
import type { Template } from './use-templates.ts';

const valuesOf = ({ name, categoryId, withoutCheckboxes = false, lines }: Template) => ({
  name,
  categoryId,
  withoutCheckboxes,
  text: lines.flatMap((line) => ('textLine' in line ? line.label : [])).join('\n'),
  blocks: lines.flatMap((line) => ('block' in line ? line.block : [])) as readonly EditedBlock[],
  analyses: lines.flatMap((line) => ('analysis' in line ? line.analysis : [])),
});

export function TemplateDialog({
  template,
  categories,
  onClose,
}: {
  template: Template;
  categories: readonly TemplateCategory[];
  onClose(): void;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  const { kind, id } = template;
  const [initial] = useState(() => valuesOf(template));
  const [values, setValues] = useState(initial);
  const set = (changes: Partial<typeof values>) => setValues((before) => ({ ...before, ...changes }));
  const { name, categoryId, text, withoutCheckboxes, analyses } = values;
  const blocks = namedBlocks(values.blocks);

  function write(action: 'save' | 'delete'): Promise<unknown> {
    if (action === 'delete') return request(`delete-prescription-template-${kind}`, { id });
    const common = { id, name, categoryId };
    if (kind === 'text')
      return request('update-prescription-template-text', { ...common, text, withoutCheckboxes });
    if (kind === 'analyses')
      return request('update-prescription-template-analyses', { ...common, blocks: analyses });
    return request('update-prescription-template-medicaments', { ...common, blocks });
  }
  const { mutate, mutateAsync, isPending, error } = useMutation({ mutationFn: write, onSuccess: onClose });
  const deleteLabel = t('commonButtons.delete', 'Supprimer');
  const remove = async () =>
    (await confirm({
      title: t('templates.deleteQuestion', 'Supprimer ce modèle ?'),
      message: template.name,
      yes: deleteLabel,
    })) && mutate('delete');
  const ofKind = categories.filter(
    ({ template_type_id }) => template_type_id === templateKinds.indexOf(kind),
  );

  return (
    <Dialog size="form" title={t('templates.edit', 'Modifier le modèle')} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        // A list without lines would vanish from the column.
        isComplete={!!text.trim() || blocks.length + analyses.length > 0}
        isChanged={values !== initial}
        isBusy={isPending}
        onSubmit={() => mutateAsync('save')}
        onCancel={onClose}
        beside={
          <Button variant="subtle" color="red" mr="auto" disabled={isPending} onClick={remove}>
            {deleteLabel}
          </Button>
        }
      >
        <TextInput
          data-autofocus
          required
          label={t('templates.name', 'Nom')}
          value={name}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => set({ name: currentTarget.value })}
        />
        {ofKind.length > 0 && (
          <NativeSelect
            label={t('historyColumn.category', 'Catégorie')}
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
              label={t('composer.text', 'Texte')}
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
        {error && (
          <Alert color="red" role="alert">
            {errorText(error)}
          </Alert>
        )}
      </Form>
    </Dialog>
  );
}
