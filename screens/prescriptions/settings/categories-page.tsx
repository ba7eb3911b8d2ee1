/*
 * Lets the user add, rename, retype and delete the categories of templates. There is no common
 * save button: an edit in a row is sent by itself, with the row's id and only the fields that it
 * changes. The rows are drawn from the stored answer, and this page holds no draft of them.
 */
import { Button, NativeSelect, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type TemplateCategory, templateKinds } from '#shared/prescriptions/templates.ts';
import { type InputOf, useAction, useAnswer } from '../../data/operations.ts';
import { useIsDietitian } from '../../record/layout/record-layout.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { IconPicker } from '../../ui/forms/icon-picker.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { templateKindLabels } from '../templates/kind-labels.ts';

export function TemplateCategoriesPage() {
  const { t } = useTranslation();
  const categories = useAnswer('get-template-categories', {});
  // Mutations that share a scope id run one after the other in TanStack Query, so a quick second
  // edit can't overtake the first.
  const save = useAction('save-template-category', { scope: { id: 'template-categories' } });
  const remove = useAction('delete-template-category');
  // The index in `templateKinds` is what gets stored as `template_type_id`, so reordering that
  // list would give stored categories another type. A dietitian gets only the first kind. Cutting
  // the list from its end keeps the indexes right: the first kind is 0 for everyone.
  const kinds = (useIsDietitian() ? templateKinds.slice(0, 1) : templateKinds).map((kind, index) => ({
    value: String(index),
    label: t(templateKindLabels[kind].key, templateKindLabels[kind].french),
  }));
  // Sends no field that wasn't edited, so a new name can't write back an icon or a type that this
  // page read earlier. Icon and colour come from one picker and go together.
  const change = ({ id }: TemplateCategory, changes: InputOf<'save-template-category'>) =>
    save.mutate({ id, ...changes });
  // These serve as column headings and also name the inputs for screen readers, as the cells have
  // no visible labels.
  const [nameLabel, typeLabel] = [t('templates.name', 'Nom'), t('templateCategories.type', 'Type')];
  // Adding stores a category at once, with an empty name and type 0. When its row appears, the
  // missing name makes the input ask for the focus, so that typing can start there. A category
  // without a type is shown as the first kind. The select works with texts, so its choice is
  // turned back into a number: "1" is stored as 1.
  return (
    <SettingsPage
      mainAction={
        <Button onClick={() => save.mutate({ template_type_id: 0, name: '' })}>
          {t('templateCategories.add', 'Ajouter une catégorie')}
        </Button>
      }
    >
      <Answered
        by={categories}
        empty={<Empty>{t('templateCategories.empty', 'Aucune catégorie pour l’instant.')}</Empty>}
      >
        {(rows) => (
          <Table>
            <Table.Thead>
              <Table.Tr>
                <Table.Th>{t('iconPicker.icon', 'Icône')}</Table.Th>
                <Table.Th>{nameLabel}</Table.Th>
                <Table.Th>{typeLabel}</Table.Th>
                <Table.Td />
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {rows.map((category) => (
                <Table.Tr key={category.id}>
                  <Table.Td>
                    <IconPicker
                      value={category.icon}
                      color={category.color}
                      onChange={(icon, color) => change(category, { icon, color })}
                    />
                  </Table.Td>
                  <Table.Td>
                    <AutosaveInput
                      aria-label={nameLabel}
                      autoFocus={!category.name}
                      maxLength={5}
                      value={category.name ?? ''}
                      onSave={(name) => change(category, { name })}
                    />
                  </Table.Td>
                  <Table.Td>
                    <NativeSelect
                      aria-label={typeLabel}
                      data={kinds}
                      value={category.template_type_id ?? 0}
                      onChange={({ currentTarget }) =>
                        change(category, { template_type_id: Number(currentTarget.value) })
                      }
                    />
                  </Table.Td>
                  <Table.Td ta="right">
                    <Button variant="subtle" color="red" onClick={() => remove.mutate({ id: category.id })}>
                      {t('commonButtons.delete', 'Supprimer')}
                    </Button>
                  </Table.Td>
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
        )}
      </Answered>
    </SettingsPage>
  );
}
