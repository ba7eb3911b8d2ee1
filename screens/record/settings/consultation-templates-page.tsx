/*
 * Shows the consultation templates grouped by the text field they belong to, and lets the user
 * add, change and delete them. The page holds one template at a time as the edited one; a group
 * sets it through its callback, and the dialog appears while it is set. A new template takes the
 * same way as a stored one, but has no id, and this decides which operation the dialog calls. The
 * lists come straight from the answers, and nothing here patches them after a change.
 */
import { Button, Group, Select, Table, Text, Textarea, TextInput } from '@mantine/core';
import { IconPencil, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { Tool } from '../layout/tools.tsx';

type ConsultationType = AnswerOf<'get-consultation-data-types'>[number];

/**
 * Describes a stored template as well as a draft. Required<Template> marks the places that count
 * on an id.
 */
interface Template {
  /** Absent for a new template. */
  id?: number;
  consultation_data_type_id: number;
  name: string;
  text: string;
}

/** The ready-made texts that the doctor inserts into the text fields of a consultation. */
export function ConsultationTemplatesSettingsPage() {
  const types = useAnswer('get-consultation-data-types', {});
  const templates = useAnswer('get-consultation-data-templates', {});
  // Null means that no dialog is open. Closing unmounts the dialog, so the next one starts with
  // fresh values from its own template.
  const [edited, setEdited] = useState<Template | null>(null);
  // Leaves out inactive types and those that hold measures or ICD-10 codes instead of free text. A
  // type without is_active counts as active, and one without a position is sorted by its id. The
  // filter makes a new array, so the sort doesn't reorder the answer itself. Templates of a type
  // left out here are not listed.
  const textTypes = (types.data ?? [])
    .filter((type) => type.is_active !== 0 && !type.is_health_parameters && !type.is_icd10)
    .sort((one, other) => (one.position ?? one.id) - (other.position ?? other.id));
  return (
    <SettingsPage>
      <Answered by={types}>
        {() => (
          <Answered by={templates}>
            {(all) =>
              textTypes.map((type) => (
                <TemplatesOfType
                  key={type.id}
                  type={type}
                  templates={all.filter((template) => template.consultation_data_type_id === type.id)}
                  onEdit={setEdited}
                />
              ))
            }
          </Answered>
        )}
      </Answered>
      {edited && <TemplateDialog template={edited} types={textTypes} onClose={() => setEdited(null)} />}
    </SettingsPage>
  );
}

function TemplatesOfType({
  type,
  templates,
  onEdit,
}: {
  type: ConsultationType;
  /**
   * Already narrowed to this type by the page. An empty list hides the table and shows a short
   * note beside the add button.
   */
  templates: Required<Template>[];
  onEdit(template: Template): void;
}) {
  const { t } = useTranslation();
  const remove = useAction('delete-consultation-data-template', {
    done: t('consultationTemplatesPage.deleted', 'Modèle supprimé.'),
  });
  const deleteLabel = t('consultationTemplatesPage.delete', 'Supprimer');
  // Waits for the confirmation, which shows the name of the template, and sends the id after a
  // yes. Any other answer leaves the template alone.
  async function askToDelete({ id, name }: Required<Template>) {
    const title = t('consultationTemplatesPage.confirmDelete', 'Supprimer ce modèle ?');
    if (await confirm({ title, message: name, yes: deleteLabel })) remove.mutate({ id });
  }
  return (
    <Section wide title={type.name}>
      {templates.length > 0 && (
        <Table layout="fixed">
          <Table.Thead>
            <Table.Tr>
              <Table.Th w="30%">{t('consultationTemplatesPage.name', 'Nom')}</Table.Th>
              <Table.Th>{t('consultationTemplatesPage.text', 'Texte')}</Table.Th>
              <Table.Td w="4rem" />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {templates.map((template) => (
              <Table.Tr key={template.id} style={{ verticalAlign: 'top', overflowWrap: 'anywhere' }}>
                <Table.Td>{template.name}</Table.Td>
                <Table.Td>
                  <Text c="dimmed" lineClamp={2} style={{ whiteSpace: 'pre-line' }}>
                    {template.text}
                  </Text>
                </Table.Td>
                <Table.Td>
                  <Group gap={0} wrap="nowrap">
                    <Tool
                      icon={IconPencil}
                      label={t('consultationTemplatesPage.edit', 'Modifier')}
                      onClick={() => onEdit(template)}
                    />
                    <Tool
                      icon={IconTrash}
                      label={deleteLabel}
                      color="red"
                      onClick={() => askToDelete(template)}
                    />
                  </Group>
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      )}
      <Group justify="space-between">
        <Text c="dimmed">
          {templates.length === 0 && t('consultationTemplatesPage.empty', 'Aucun modèle')}
        </Text>
        <Button
          variant="default"
          leftSection={<IconPlus size={16} />}
          onClick={() => onEdit({ consultation_data_type_id: type.id, name: '', text: '' })}
        >
          {t('consultationTemplatesPage.addTemplate', 'Ajouter un modèle')}
        </Button>
      </Group>
    </Section>
  );
}

/**
 * Gives the part of a template that can be edited, without its id. The edit reads its record with
 * it and save applies it to the typed values, so both have the same fields and a trimmed name. The
 * text keeps its spaces and line breaks.
 */
const contentOf = ({ consultation_data_type_id, name, text }: Template) => ({
  consultation_data_type_id,
  name: name.trim(),
  text,
});

/**
 * Edits a copy of the template in local state, so cancelling drops the changes. The types it
 * offers are the text types that the page lists.
 */
function TemplateDialog({
  template,
  types,
  onClose,
}: {
  template: Template;
  types: ConsultationType[];
  onClose(): void;
}) {
  const { t } = useTranslation();
  const [values, setValues] = useState(template);
  // Keeps the template as it was when the dialog opened, as the record that the typed values are
  // an edit of. The cast is untrue for a new template, but save sends that one through add and
  // doesn't use this record.
  const [begun] = useState(() => template as Required<Template>);
  // Runs after success on both paths, as onSuccess of the add and as the next step of the update.
  // When either fails, the dialog stays open with what was typed.
  const finish = () => {
    notifySuccess(t('consultationTemplatesPage.saved', 'Modèle enregistré.'));
    onClose();
  };
  const add = useAction('add-consultation-data-template', { onSuccess: finish });
  // Keyed by the field names of contentOf, so that describe can find a label by its field. The
  // inputs show the same labels.
  const labels = {
    consultation_data_type_id: t('consultationTemplatesPage.consultationType', 'Rubrique de consultation'),
    name: t('consultationTemplatesPage.name', 'Nom'),
    text: t('consultationTemplatesPage.text', 'Texte'),
  };
  const update = useRecordEdit('update-consultation-data-template', {
    record: begun,
    read: contentOf,
    // Puts back the id that contentOf leaves out, since the update has to say which template it
    // changes.
    write: (content) => ({ ...content, id: begun.id }),
    // Tells how to present a field of the template: by its label, and for the text as something
    // with several lines.
    describe: (field) => ({
      name: labels[field as keyof typeof labels],
      hasLines: field === 'text',
      ...(field === 'consultation_data_type_id' && {
        // Turns the type id into the name of the type, or into an empty string when it is not
        // among the offered ones. For other fields the spread value is false and adds nothing.
        show: (typeId) => types.find(({ id }) => id === typeId)?.name ?? '',
      }),
    }),
  });

  // Returns the promise of either path, so that the form which calls it can follow the outcome.
  function save() {
    const content = contentOf(values);
    return template.id === undefined ? add.mutateAsync(content) : update(content).then(finish);
  }

  const title = template.id
    ? t('consultationTemplatesPage.editTemplate', 'Modifier le modèle')
    : t('consultationTemplatesPage.addTemplate', 'Ajouter un modèle');
  return (
    <Dialog size="form" title={title} onClose={onClose}>
      <Form submit={t('consultationTemplatesPage.save', 'Enregistrer')} onSubmit={save} onCancel={onClose}>
        <Select
          required
          label={labels.consultation_data_type_id}
          data={types.map(({ id, name }) => ({ value: String(id), label: name || String(id) }))}
          value={String(values.consultation_data_type_id)}
          allowDeselect={false}
          onChange={(id) => setValues({ ...values, consultation_data_type_id: Number(id) })}
        />
        <TextInput
          required
          data-autofocus
          label={labels.name}
          value={values.name}
          onChange={(event) => setValues({ ...values, name: event.currentTarget.value })}
        />
        <Textarea
          label={labels.text}
          autosize
          minRows={6}
          maxRows={16}
          value={values.text}
          onChange={(event) => setValues({ ...values, text: event.currentTarget.value })}
        />
      </Form>
    </Dialog>
  );
}
