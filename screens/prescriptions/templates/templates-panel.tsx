/*
 * Lists the templates by kind, narrowed by a search and a category, and puts the chosen one's
 * lines into the patient's composer. The chosen row then unfolds, so that its lines can be picked
 * one by one. Which template is being edited is not held here but in the shared `editedTemplate`:
 * a row's pencil sets its key, the panel finds that key in the loaded list and shows the dialog,
 * and closing the dialog clears it. The dialog can thus also be opened from elsewhere for a
 * template that was just created.
 */
import { ActionIcon, Chip, Group, NavLink, Stack, Text, TextInput } from '@mantine/core';
import { IconPencil } from '@tabler/icons-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import { templateKinds } from '#shared/prescriptions/templates.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { NamedIcon } from '../../ui/forms/named-icon.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { PickBox } from '../composer/pick-box.tsx';
import { withPicked } from '../composer/selection.ts';
import { useComposer } from '../composer/store.ts';
import { useSearchThresholds } from '../lines/use-search.ts';
import { editedTemplate } from './edited-template.ts';
import { templateKindLabels } from './kind-labels.ts';
import { TemplateDialog } from './template-dialog.tsx';
import { type Template, useTemplates } from './use-templates.ts';

/** The doctor's templates. A click copies one into the composer; Enter in the search copies the best match. */
export function PrescriptionTemplatesBlock({ patientId, takesFocus }: RecordFormProps) {
  const { t } = useTranslation();
  const templates = useTemplates();
  // Until the categories arrive, or if they can't be loaded, the list is empty: the chips are left
  // out and the templates still show.
  const categories = useAnswer('get-template-categories', {}).data ?? [];
  const composer = useComposer(patientId);
  const threshold = useSearchThresholds().templates;
  const [query, setQuery] = useState('');
  const [categoryId, setCategoryId] = useState<number | null>(null);
  // The key of the template applied last, whose row is unfolded. It is separate from the key being
  // edited, so the pencil neither applies nor unfolds a template.
  const [selected, select] = useState<string | null>(null);
  const editedKey = useSlice(editedTemplate, ({ key }) => key);
  const isNew = useSlice(editedTemplate, (state) => state.isNew);

  const all = templates.data;
  // The search is prepared once per loaded list, not at each keystroke. It depends on `all`
  // keeping its identity between renders, which `useTemplates` ensures with its own memo.
  const search = useMemo(() => fuzzySearch(all ?? [], ({ name }) => name), [all]);
  // A blank query skips the search and keeps the order by name. The category is filtered
  // afterwards, which leaves the order of the matches as it was, so `found[0]` is the first match
  // within the chosen category.
  const found = (query.trim() ? search(query, threshold).items : (all ?? [])).filter(
    (each) => !categoryId || each.categoryId === categoryId,
  );
  // Stays undefined while the list doesn't hold the key, as can happen just after a template is
  // created, and the dialog appears once the list does. It is looked up in `all`, not in `found`,
  // so a search or a category doesn't close an open dialog.
  const edited = all?.find(({ key }) => key === editedKey);
  // Both a click and Enter come through here, so the row that unfolds is the one whose lines went
  // into the composer. The lines are combined with the composer's current state by `withPicked`.
  const apply = (template: Template) => {
    select(template.key);
    composer.set(withPicked(composer.state, template.lines));
  };
  const searchLabel = t('templates.search', 'Rechercher un modèle');
  return (
    <Stack gap="sm">
      <TextInput
        autoFocus={takesFocus}
        aria-label={searchLabel}
        placeholder={searchLabel}
        value={query}
        onChange={({ currentTarget }) => setQuery(currentTarget.value)}
        onKeyDown={({ key }) => key === 'Enter' && query.trim() && found[0] && apply(found[0])}
      />
      {categories.length > 0 && (
        <Group gap="xs">
          {categories.map(({ id, name, icon, color }) => (
            <Chip
              key={id}
              size="xs"
              checked={id === categoryId}
              onChange={(isOn) => setCategoryId(isOn ? id : null)}
            >
              {icon && <NamedIcon name={icon} color={color ?? undefined} />} {name}
            </Chip>
          ))}
        </Group>
      )}
      <Answered
        by={templates}
        empty={
          <Empty>
            {t(
              'templates.empty',
              'Écrivez une ordonnance, puis choisissez « Garder comme modèle » dans le menu (F3).',
            )}
          </Empty>
        }
      >
        {() =>
          found.length === 0 ? (
            <Empty>{t('templates.nothingFound', 'Aucun modèle ne correspond.')}</Empty>
          ) : (
            templateKinds.map((kind) => {
              // Filtering keeps the order of `found` within each kind, while the kinds follow
              // `templateKinds`. Enter takes `found[0]` from before this grouping: if the first
              // match is the third kind and others match too, the one applied is not the topmost
              // row.
              const ofKind = found.filter((template) => template.kind === kind);
              return (
                ofKind.length > 0 && (
                  <div key={kind}>
                    <Text size="xs" fw={600} c="dimmed">
                      {t(templateKindLabels[kind].key, templateKindLabels[kind].french)}
                    </Text>
                    {ofKind.map((template) => (
                      <TemplateRow
                        key={template.key}
                        {...{ patientId, template }}
                        isSelected={template.key === selected}
                        onApply={() => apply(template)}
                      />
                    ))}
                  </div>
                )
              );
            })
          )
        }
      </Answered>
      {edited && (
        <TemplateDialog
          key={edited.key}
          template={edited}
          categories={categories}
          isNew={isNew}
          onClose={() => editedTemplate.set(null)}
        />
      )}
    </Stack>
  );
}

/**
 * One template's name and pencil, with its content below once it is selected. A template without
 * checkboxes shows as a single text. Otherwise one box stands for all lines and each line has its
 * own; a blank line gets no box, yet is among the lines of the box for all.
 */
function TemplateRow({
  patientId,
  template,
  isSelected,
  onApply,
}: {
  patientId: number;
  template: Template;
  /**
   * Unfolds the content and marks the name; the panel selects one key at a time, so opening a row
   * folds the previous one.
   */
  isSelected: boolean;
  onApply(): void;
}) {
  const { t } = useTranslation();
  // `withoutCheckboxes` is set for text templates only. It is undefined for the other kinds, which
  // therefore show boxes.
  const { key, name, lines, withoutCheckboxes } = template;
  const editLabel = t('templates.editNamed', 'Modifier le modèle « {{name}} »', { name });
  return (
    <>
      <Group gap={0} wrap="nowrap">
        <NavLink component="button" px="xs" py={4} label={name} active={isSelected} onClick={onApply} />
        <ActionIcon
          size="sm"
          aria-label={editLabel}
          title={editLabel}
          onClick={() => editedTemplate.set(key)}
        >
          <IconPencil size={14} />
        </ActionIcon>
      </Group>
      {isSelected && withoutCheckboxes && (
        <Text p="xs" style={{ whiteSpace: 'pre-wrap' }}>
          {lines.map(({ label }) => label).join('\n')}
        </Text>
      )}
      {isSelected && !withoutCheckboxes && (
        <Stack gap="xs" p="xs">
          <PickBox
            patientId={patientId}
            lines={lines}
            label={t('templates.selectAll', 'Tout sélectionner')}
            fw={600}
          />
          {lines.map(
            (line, index) =>
              line.label.trim() && (
                <PickBox
                  key={index}
                  patientId={patientId}
                  lines={[line]}
                  label={line.label}
                  description={line.details?.join('\n')}
                  style={{ whiteSpace: 'pre-wrap' }}
                />
              ),
          )}
        </Stack>
      )}
    </>
  );
}
