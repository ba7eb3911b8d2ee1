/*
 * Shows what colleagues wrote for a type of fixed data, and edits it. The block reads the
 * colleagues' groups and passes them to ColleagueTexts, which holds what is being edited and opens
 * a dialog for a text or for a treatment list. Saving a text sends the base it was edited from,
 * and a conflict leads to a question and another save. The text dialog closes once a save goes
 * through without conflict.
 */
import { Alert, Text, Textarea, UnstyledButton } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChronicTreatmentList } from '#shared/records/chronic-lists.ts';
import type { FixedDataType } from '#shared/records/fixed-data.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import type { BlockProps } from '../extension-points.ts';
import { Block } from '../page/block.tsx';
import { fixedDataTypeOf } from '../page/item-types.ts';
import { type ColleagueGroup, useColleagueGroups, useColleaguesFixedData } from '../store/colleagues.ts';
import { useRecordData } from '../store/record.ts';
import { ChronicListCards } from './chronic-list-card.tsx';
import { ChronicTreatmentListModal } from './chronic-list-modal.tsx';
import classes from './fixed-data.module.css';
import { NotesElsewhereLines, useNotesElsewhere } from './notes-elsewhere.tsx';
import { openFixedDataConflictsDialog } from './save-dialogs.tsx';

/** The `otherFixedData` block: only what the colleagues wrote for one type. */
export function OtherDoctorsFixedDataList({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  // The type is undefined until the record's data is there, or when the item matches no known
  // type.
  const type = fixedDataTypeOf(item, useRecordData(patientId).data?.fixedDataTypes ?? []);
  // The hooks have to run on every render, so they come before the early return and fall back to
  // id 0 while there is no type. Groups without texts are dropped, because this block shows no
  // treatment lists.
  const groups = useColleagueGroups(patientId, type?.id ?? 0).filter(({ entries }) => entries.length > 0);
  const { data, error } = useColleaguesFixedData(patientId);
  const elsewhere = useNotesElsewhere(patientId, type?.id ?? 0);
  if (!type) return null;
  // Guards the "no data" message: it may appear only when everything was read. While data is
  // loading, the failed length is undefined, which isn't 0, so the message stays away then too.
  // Notes found elsewhere also rule it out.
  const isComplete = !error && data?.failed.length === 0 && !data.isRestricted && !elsewhere.length;
  return (
    <Block
      title={t('otherFixedData.title', '{{name}} (confrères)', { name: type.name })}
      titleColor={item.titleColor}
    >
      <ColleagueTexts
        patientId={patientId}
        type={type}
        groups={groups.map((group) => ({ ...group, lists: [] }))}
      />
      <NotesElsewhereLines notes={elsewhere} />
      {groups.length === 0 && isComplete && (
        <Text c="dimmed">{t('otherFixedData.empty', 'Aucune donnée des autres médecins')}</Text>
      )}
    </Block>
  );
}

/**
 * Holds the entry itself, not an id to look up again, so the dialog can go on without the group it
 * came from.
 */
interface Edited {
  owner: ColleagueGroup;
  entry: ColleagueGroup['entries'][number];
}

/** The colleagues' texts and lists, each under its author's name. A click on a text edits it. */
export function ColleagueTexts(props: { patientId: number; type: FixedDataType; groups: ColleagueGroup[] }) {
  // What is edited stays open when its author's server goes away, and his texts with it.
  const [edited, setEdited] = useState<Edited | null>(null);
  // Kept apart from the edited text because lists open another dialog. Its keys match that
  // dialog's props, into which the whole object is spread.
  const [editedList, setEditedList] = useState<{ owner: ColleagueGroup; list: ChronicTreatmentList } | null>(
    null,
  );
  return (
    <>
      {props.groups.map((owner) => (
        <div key={owner.doctorCode} className={classes.colleague}>
          <small>{owner.doctorName}</small>
          {owner.entries.map((entry) => (
            <UnstyledButton
              key={entry.patientId}
              className={classes.text}
              onClick={() => setEdited({ owner, entry })}
            >
              {entry.text}
            </UnstyledButton>
          ))}
          <ChronicListCards
            isColleagues
            patientId={props.patientId}
            lists={owner.lists}
            onEdit={(list) => setEditedList({ owner, list })}
          />
        </div>
      ))}
      {edited && (
        <OtherDoctorFixedDataEditModal {...edited} type={props.type} onClose={() => setEdited(null)} />
      )}
      {editedList && (
        <ChronicTreatmentListModal
          patientId={props.patientId}
          {...editedList}
          onClose={() => setEditedList(null)}
        />
      )}
    </>
  );
}

function OtherDoctorFixedDataEditModal({
  owner,
  entry,
  type,
  onClose,
}: Edited & { type: FixedDataType; onClose(): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  // Taken from the entry at mount. The entry's text also serves as the first base, so both start
  // equal.
  const [text, setText] = useState(entry.text);

  // Saves until there is no conflict left. With base "A", mine "AB" and "AC" stored meanwhile, the
  // dialog shows "AC" against "AB"; the choice is then saved with "AC" as its base. A further
  // change in between brings a new conflict and a new question.
  async function saveOver(base: string, mine: string): Promise<void> {
    const data = [{ fixed_data_type_id: type.id, text: mine, base_text: base }];
    const target = { doctorCode: owner.doctorCode, patientId: entry.patientId };
    // One type is sent, so the first conflict is the only one looked at.
    const [conflict] = (await request('save-colleague-fixed-data', { ...target, data })).conflicts;
    if (!conflict) return;
    const theirs = conflict.text ?? '';
    const chosen = await openFixedDataConflictsDialog(owner.doctorName, [
      {
        typeId: type.id,
        name: type.name,
        theirs,
        mine,
        changedHere: mine !== base,
        changedAt: conflict.changed_at,
      },
    ]);
    // Their text must become the new base, otherwise the same conflict would come back. If the
    // answer holds nothing for this type, mine is sent again.
    return saveOver(theirs, chosen[type.id] ?? mine);
  }
  // Passes the text as it was loaded as base, not the latest one known, so a change made since the
  // dialog opened can be noticed. The promise settles after the last round, so the dialog stays
  // open while a conflict is being answered.
  const save = useMutation({ mutationFn: () => saveOver(entry.text, text), onSuccess: onClose });

  return (
    <Dialog title={type.name} onClose={onClose}>
      <Form submit={t('ui.save', 'Enregistrer')} onSubmit={() => save.mutateAsync()} onCancel={onClose}>
        <Textarea
          data-autofocus
          autosize
          minRows={4}
          label={owner.doctorName}
          value={text}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
        />
        {save.error && (
          <Alert color="red">
            {connectionProblemOf(save.error)
              ? t(
                  'fixedDataOtherEdit.error',
                  'Erreur : les données n’ont pas pu être enregistrées. Vérifiez la connexion au serveur et réessayez.',
                )
              : errorText(save.error)}
          </Alert>
        )}
      </Form>
    </Dialog>
  );
}
