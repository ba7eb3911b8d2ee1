/*
 * Dialog that creates, edits or deletes a chronic treatment list, the doctor's own or a
 * colleague's. The stored lines are turned into form values by valuesOf, and bodyOf turns those
 * values back into what is sent. Saving and deleting share one mutation, so they also share the
 * busy state and the error message. For edits, useEdit receives the body as it was loaded and a
 * description of the fields, with which changes by somebody else can be shown and merged.
 */
import { Alert, Button, Input, Textarea, TextInput } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { asArray, asObject } from '#shared/json.ts';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type { ChronicTreatmentList, MedicationBlock } from '#shared/records/chronic-lists.ts';
import { useCreate, useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Slots } from '../../shell/extensions.tsx';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { chronicMedicationEditors } from '../extension-points.ts';
import type { ColleagueGroup } from '../store/colleagues.ts';

interface Props {
  patientId: number;
  /** The list to edit. Without it, a new one is created. */
  list?: ChronicTreatmentList;
  /** What a new list starts with. */
  content?: { blocks: readonly MedicationBlock[]; text: string };
  /** The colleague whose list it is. */
  owner?: ColleagueGroup;
  onClose(): void;
}

export function ChronicTreatmentListModal({ patientId, list, content, owner, onClose }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const create = useCreate();
  // Computed once, when the dialog mounts, so a later refresh of the list doesn't overwrite what
  // is being typed. The content is spread last and replaces the blocks and text taken from the
  // list, while the name stays.
  const [initial] = useState(() => ({ ...valuesOf(list, !!owner), ...content }));
  // Starts as the very same object as the initial values. The form's isChanged compares the two by
  // identity, so any edit counts as a change, even one that is typed back.
  const [values, setValues] = useState(initial);
  const body = bodyOf(values);
  // The loaded side goes through bodyOf as well, so both sides are trimmed and filtered alike and
  // stray spaces don't look like a change.
  const edit = { loaded: bodyOf(initial), describe: useDescription() };
  const update = useEdit('update-chronic-treatment-list', edit);
  const updateAtColleague = useEdit('update-chronic-treatment-list-for-doctor', edit);
  const atColleague = owner && { doctorCode: owner.doctorCode, matricule: owner.matricule };

  // Picks the operation from three facts: whether a list exists, the action, and whether it
  // belongs to a colleague. A new list is handled first, as it has no id yet to delete or update.
  function write(action: 'save' | 'delete'): Promise<unknown> {
    // The third argument gets the id of the list and sends the same body as an update. The id is
    // converted because the update takes a number.
    if (!list)
      return create('create-chronic-treatment-list', { patientId, ...body }, (id) =>
        request('update-chronic-treatment-list', { id: Number(id), ...body }),
      );
    const { id } = list;
    if (action === 'delete') {
      return atColleague
        ? request('delete-chronic-treatment-list-for-doctor', { ...atColleague, id })
        : request('delete-chronic-treatment-list', { id });
    }
    // The colleague variant also needs the doctor code and matricule, to say whose list the id
    // belongs to.
    return atColleague ? updateAtColleague({ ...atColleague, id, ...body }) : update({ id, ...body });
  }
  // The variables hold the action last passed to the mutation, which lets the alert tell a failed
  // delete from a failed save. The dialog closes on success alone, so after a failure the typed
  // values are still there.
  const { mutate, mutateAsync, isPending, error, variables } = useMutation({
    mutationFn: write,
    onSuccess: onClose,
  });

  // Goes through mutate, not mutateAsync, so a failure ends up in the error state and its alert,
  // without a rejected promise that nobody handles.
  async function remove() {
    const isConfirmed = await confirm({
      title: body.name
        ? t('chronicTreatmentList.deleteConfirmTitleNamed', 'Supprimer la liste « {{name}} » ?', {
            name: body.name,
          })
        : t('chronicTreatmentList.deleteConfirmTitle', 'Supprimer cette liste ?'),
      message: t('chronicTreatmentList.deleteConfirmText', 'Son contenu restera visible dans l’historique.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    if (isConfirmed) mutate('delete');
  }

  const editTitle = owner
    ? t('chronicTreatmentList.titleEditOther', 'Modifier la liste de {{doctor}}', {
        doctor: owner.doctorName,
      })
    : t('chronicTreatmentList.titleEdit', 'Modifier la liste de traitement');
  return (
    <Dialog
      size="form"
      title={list ? editTitle : t('chronicTreatmentList.titleCreate', 'Nouvelle liste de traitement')}
      onClose={onClose}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isComplete={body.blocks.length + body.texts.length > 0}
        isChanged={values !== initial}
        isBusy={isPending}
        onSubmit={() => mutateAsync('save')}
        onCancel={onClose}
        beside={
          list && (
            <Button variant="subtle" color="red" mr="auto" disabled={isPending} onClick={remove}>
              {t('chronicTreatmentList.delete', 'Supprimer la liste')}
            </Button>
          )
        }
      >
        <TextInput
          data-autofocus
          label={`${t('chronicTreatmentList.nameLabel', 'Nom')} ${t('chronicTreatmentList.nameOptional', '(facultatif)')}`}
          placeholder={t('chronicTreatmentList.namePlaceholder', 'Par exemple : cardiologie')}
          value={values.name}
          onChange={({ currentTarget }) => setValues({ ...values, name: currentTarget.value })}
        />
        <Input.Wrapper label={t('chronicTreatmentList.medicationsLabel', 'Médicaments')} labelElement="div">
          <Slots
            point={chronicMedicationEditors}
            props={{
              patientId,
              blocks: values.blocks,
              // Uses the updater form, so a change that an editor reports late, from an older
              // render, doesn't undo a name or text typed meanwhile.
              onChange: (blocks) => setValues((before) => ({ ...before, blocks })),
            }}
          />
        </Input.Wrapper>
        <Textarea
          autosize
          minRows={3}
          maxRows={10}
          label={t('chronicTreatmentList.textLabel', 'Autres traitements')}
          placeholder={t('chronicTreatmentList.textPlaceholder', 'Un par ligne')}
          value={values.text}
          onChange={({ currentTarget }) => setValues({ ...values, text: currentTarget.value })}
        />
        {error && (
          <Alert color="red">
            {variables === 'delete'
              ? t('chronicTreatmentList.deleteError', 'La liste n’a pas pu être supprimée.')
              : t('chronicTreatmentList.saveError', 'La liste n’a pas pu être enregistrée.')}{' '}
            {errorText(error)}
          </Alert>
        )}
      </Form>
    </Dialog>
  );
}

/** Names and shows what somebody else changed in the same list. Merged, the list holds the lines of both. */
function useDescription() {
  const { t } = useTranslation();
  const names: Record<string, string> = {
    name: t('chronicTreatmentList.nameLabel', 'Nom'),
    blocks: t('chronicTreatmentList.medicationsLabel', 'Médicaments'),
    texts: t('chronicTreatmentList.textLabel', 'Autres traitements'),
  };
  // Turns an item into the string that is both shown and compared: a text stands for itself, a
  // medication block becomes its line1 and line2 with a space between, skipping an empty one.
  const lineOf = (item: unknown) =>
    typeof item === 'string' ? item : [asObject(item).line1, asObject(item).line2].filter(Boolean).join(' ');
  // The name gets neither show nor merge, as a single value can't be combined line by line like
  // the two arrays.
  return (field: string) => ({
    name: names[field] ?? '',
    ...(field !== 'name' && {
      show: (lines: unknown) => asArray(lines).map(lineOf).join('\n'),
      // Their items come first, in their order, then those of mine that read differently from all
      // of theirs. Theirs A, B and mine B, C give A, B, C. Blocks with the same two lines count as
      // equal, and then their version is kept.
      merge: (theirs: unknown, mine: unknown) => [
        ...asArray(theirs),
        ...asArray(mine).filter((item) => !asArray(theirs).some((other) => lineOf(other) === lineOf(item))),
      ],
    }),
  });
}

/**
 * Produces the body to send: a blank name becomes null, blocks without a first line are left out,
 * and the text is split into trimmed, non-empty lines. A text of " a ", an empty line and "b"
 * gives ["a", "b"]. The form can be submitted only if a block or text remains.
 */
const bodyOf = ({ name, blocks, text }: ReturnType<typeof valuesOf>) => ({
  name: name.trim() || null,
  blocks: blocks.filter(({ line1 }) => line1?.trim()),
  texts: text.split('\n').flatMap((line) => line.trim() || []),
});

/**
 * Reverse of bodyOf, for the form: medications become blocks and the texts are joined with line
 * breaks. Without a list it gives an empty name, no blocks and an empty text.
 */
function valuesOf(list: ChronicTreatmentList | undefined, isColleagues: boolean) {
  const lines = list?.lines ?? [];
  const blocks: readonly MedicationBlock[] = lines
    .filter(({ kind }) => kind === 'med')
    .map((line) => blockOf(line, isColleagues));
  return { name: list?.name ?? '', blocks, text: lines.flatMap(({ text }) => text ?? []).join('\n') };
}
