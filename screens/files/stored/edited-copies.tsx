/*
 * Keeps one lasting notice open while there are files that another program has saved, with buttons
 * to keep or ignore each. `EditedCopies` draws nothing in its own place; it only shows and hides
 * the notice. The list inside runs the same query itself, so it can follow changes without the
 * notice being opened again. Each row looks up the file and patient it belongs to and offers to
 * add the copy to the record, or to download it if it has no file id.
 */
import { Button, Group, ScrollArea, Stack } from '@mantine/core';
import { notifications } from '@mantine/notifications';
import { use, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { usePermission } from '../../shell/context.ts';

const ID = 'edited-copies';

/** Offers to keep what another program has saved, until somebody has answered. All files share one notice. */
export function EditedCopies() {
  const doctor = use(WindowDoctor);
  const { data: copies = [] } = useAnswer(
    'list-edited-copies',
    {},
    { enabled: usePermission('patients.profile') },
  );
  // A boolean, so the effect doesn't run again when the list grows from one copy to three, only
  // when it stops or starts being empty.
  const isShown = copies.length > 0;
  useEffect(() => {
    if (!isShown) return;
    notifications.show({
      id: ID,
      color: 'yellow',
      autoClose: false,
      withCloseButton: false,
      message: <EditedList doctor={doctor} />,
    });
    // Runs when the last copy is gone, when the doctor changes and on unmount. The notice has no
    // close button and doesn't time out, so without this it would stay.
    return () => void notifications.hide(ID);
  }, [isShown, doctor]);
  return null;
}

/** The notices are drawn outside the account, so they are told whose it is. */
function EditedList({ doctor }: { doctor: string | undefined }) {
  const { data: copies = [] } = useAnswer('list-edited-copies', {}, { doctor });
  return (
    <ScrollArea.Autosize mah="30vh">
      <Stack gap="xs" py="xs">
        {copies.map((copy) => (
          <EditedCopy key={`${copy.copyId} ${copy.name}`} {...{ copy, doctor }} />
        ))}
      </Stack>
    </ScrollArea.Autosize>
  );
}

interface Props {
  copy: AnswerOf<'list-edited-copies'>[number];
  doctor: string | undefined;
}

function EditedCopy({ copy: { copyId, name: fileName, isNew, fileId }, doctor }: Props) {
  const { t } = useTranslation();
  const canBeAdded = fileId !== null;
  // The 0 only satisfies the type: without a file id the query is disabled.
  const file = useAnswer('get-file', { fileId: fileId ?? 0 }, { doctor, enabled: canBeAdded }).data;
  const patient = usePatient(file?.patient_id ?? null, doctor).data;
  // Drops only the last extension, so "report.v2.docx" reads "report.v2". The actions still get
  // the full name, which identifies the copy together with `copyId`.
  const name = fileName.replace(/\.[^.]+$/, '');
  /** Another patient's record may be open by now. */
  const about = (text: string) => joined(' · ', patient && fullName(patient), text);
  const add = useAction('add-edited-copy', {
    doctor,
    done: about(t('editedCopies.isAdded', '« {{name}} » est dans le dossier.', { name })),
  });
  const save = useAction('save-edited-copy', {
    doctor,
    // The action can also end without `success`, and then nothing is announced.
    onSuccess: ({ success }) =>
      success && notifySuccess(t('preview.downloaded', 'La copie est enregistrée.')),
  });
  const ignore = useAction('ignore-edited-copy', { doctor });
  const keep = canBeAdded ? add : save;
  return (
    <Group gap="sm">
      {about(
        isNew
          ? t('editedCopies.saved', '« {{name}} » a été enregistré dans un autre programme', { name })
          : t('editedCopies.changed', '« {{name}} » a été modifié', { name }),
      )}
      <Button
        size="compact-sm"
        variant="light"
        loading={keep.isPending}
        onClick={() => keep.mutate({ copyId, name: fileName })}
      >
        {canBeAdded
          ? t('editedCopies.add', 'Ajouter au dossier')
          : t('historyRowMenu.download', 'Télécharger')}
      </Button>
      <Button
        size="compact-sm"
        variant="subtle"
        disabled={keep.isPending}
        onClick={() => ignore.mutate({ copyId, name: fileName })}
      >
        {t('editedCopies.ignore', 'Ignorer')}
      </Button>
    </Group>
  );
}
