/*
 * Decides which steps a prescription allows and shows them at the foot of its dialog, the rarer
 * ones in a menu. Three things drive this: the record's status, the state computed from the
 * record, today's date and the config, and the editing object, which owns saving, sending and
 * deleting. The menu receives isDue from the foot, so finishing a treatment appears either as a
 * button or as a menu item, never as both. Some steps run an action directly, others open a
 * further dialog.
 */
import { Button, Group, Menu, Text } from '@mantine/core';
import { IconDots, IconSend } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState } from '#shared/healthnet/course-state.ts';
import type { HealthNetPatient, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { useAction } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useToday } from '../../ui/today.ts';
import { type CourseTab, openHealthNetModal } from '../modals.ts';
import { RejectionForm } from '../rejection-form.tsx';
import classes from './prescription-actions.module.css';
import { deadlineText, isUrgent } from './prescription-texts.ts';
import type { Editing } from './use-prescription-editing.ts';

/**
 * The patient may be null, as it only supplies the name in the question before a deletion. isNew
 * only serves to hide that deletion.
 */
interface Props {
  course: OrdonnanceRecord;
  patient: HealthNetPatient | null;
  config: HealthNetConfig;
  isNew: boolean;
  tab: CourseTab;
  editing: Editing;
  onClose(): void;
}

/** What can be done next with a prescription, at the foot of its dialog. */
export function PrescriptionActions(props: Props) {
  const { course, config, tab, editing, onClose } = props;
  const { t } = useTranslation();
  // Depends on the day as well as on the record, so the same prescription can offer other steps
  // tomorrow without having been edited.
  const state = courseState(course, useToday(), config);
  const { status, id, patientId } = course;
  // Closes the dialog on success only; after a failure the prescription stays in view.
  const classify = useAction('class-healthnet-course', { onSuccess: onClose });
  // The replacement takes the place of this dialog, which closes before the new one opens for the
  // same patient.
  const replace = useAction('replace-healthnet-ordonnance', {
    onSuccess(replacement) {
      onClose();
      openHealthNetModal('ordonnance', { patientId, ordonnanceId: replacement.id });
    },
  });
  // The decision can be printed only from the 'reponse' tab, and only if the prescription has the
  // source 'cns' and a reply. Below, it also takes a refusal or an authorisation: isAuthorised
  // then chooses between the title and the refusal letter.
  const hasDecision = tab === 'reponse' && course.source === 'cns' && !!course.reply;
  // Shared by the first sending of a draft and the resending after a refusal, which differ only in
  // the label. Like the save buttons, it is disabled while editing.isOpen is set.
  const send = (label: string) => (
    <Button
      leftSection={<IconSend size={16} />}
      loading={editing.isBusy}
      disabled={editing.isOpen}
      onClick={editing.send}
    >
      {label}
    </Button>
  );
  // The groups test their conditions independently, so several buttons can show at once. An 'ok'
  // course that is due and has something billable gets both the finish and the memo button; the
  // memo one then takes the 'default' variant, which leaves finishing as the main step. Once the
  // course is 'done', the finish button is gone and the memo button becomes the main one.
  return (
    <Group justify="space-between" className={classes.foot}>
      <Group gap="sm">
        <MoreMenu {...props} isDue={state.isDue} />
        {editing.isDraft && (
          <Text c={isUrgent(state) ? 'var(--mantine-color-error)' : 'dimmed'}>{deadlineText(state)}</Text>
        )}
        {hasDecision && (status === 'ko' || state.isAuthorised) && (
          <Button
            variant="default"
            onClick={() => openHealthNetModal('titre', { ordonnanceId: id, isAccepted: state.isAuthorised })}
          >
            {state.isAuthorised
              ? t('healthNet.ordonnance.titreSheet', 'Titre de prise en charge')
              : t('healthNet.ordonnance.refusalLetter', 'Refus de prise en charge')}
          </Button>
        )}
        {status === 'ko' && (
          <Button variant="default" loading={classify.isPending} onClick={() => classify.mutate({ id })}>
            {t('healthNet.ordonnance.classer', 'Classer')}
          </Button>
        )}
      </Group>
      <Group gap="sm">
        {editing.isDraft && editing.titleEntry && (
          <Button loading={editing.isBusy} disabled={editing.isOpen} onClick={editing.saveTitle}>
            {t('healthNet.titre.save', 'Enregistrer le titre')}
          </Button>
        )}
        {editing.isDraft && !editing.titleEntry && (
          <>
            <Button
              variant="default"
              loading={editing.isSaving}
              disabled={editing.isOpen}
              onClick={editing.saveAndClose}
            >
              {t('ui.save', 'Enregistrer')}
            </Button>
            {send(t('healthNet.ordonnance.send', 'Envoyer à la CNS'))}
          </>
        )}
        {status === 'ko' && (
          <>
            <Button variant="default" loading={replace.isPending} onClick={() => replace.mutate({ id })}>
              {t('healthNet.ordonnance.replace', 'Remplacer l’ordonnance')}
            </Button>
            {send(t('healthNet.ordonnance.resend', 'Renvoyer à la CNS'))}
          </>
        )}
        {status === 'ok' && state.isDue && (
          <Button onClick={() => openHealthNetModal('finish', { patientId, ordonnanceId: id })}>
            {t('healthNet.ordonnance.finish', 'Terminer le traitement')}
          </Button>
        )}
        {(status === 'ok' || status === 'done') && state.billable.length > 0 && (
          <Button
            variant={state.isDue && status === 'ok' ? 'default' : undefined}
            onClick={() => openHealthNetModal('invoice', { patientId, ordonnanceId: id })}
          >
            {t('healthNet.memo.create', 'Créer le mémoire')}
          </Button>
        )}
      </Group>
    </Group>
  );
}

/** The rarer steps. */
function MoreMenu({ course, patient, isNew, editing, isDue }: Props & { isDue: boolean }) {
  const { t } = useTranslation();
  const { id, patientId, status } = course;
  const [isRejecting, setRejecting] = useState(false);
  // A successful rejection closes the form's dialog from here, as the menu itself holds whether it
  // is open.
  const reject = useAction('reject-healthnet-demaut', { onSuccess: () => setRejecting(false) });
  const reopen = useAction('reopen-healthnet-course');
  // Deletion goes through the editing object instead of an action of its own, and only after the
  // user has confirmed it.
  const remove = async () => {
    const title = t('healthNet.ordonnance.deleteTitle', 'Supprimer l’ordonnance de {{patient}} ?', {
      patient: patient ? fullName(patient) : '',
    });
    if (await confirm({ title, yes: t('commonButtons.delete', 'Supprimer') })) await editing.remove();
  };
  // Each entry is an item or, if its condition fails, a falsy value that the filter at the end
  // removes. With no items left, the menu button isn't drawn either. A draft can be deleted only
  // if it wasn't opened as new and has no sessions: one recorded session is enough to hide the
  // item.
  const items = [
    editing.isDraft &&
      !isNew &&
      !course.sessions.length && {
        label: t('commonButtons.delete', 'Supprimer'),
        isFinal: true,
        run: remove,
      },
    status === 'ok' &&
      !isDue && {
        label: t('healthNet.ordonnance.finish', 'Terminer le traitement'),
        // Opens the same dialog as the button at the foot, but for a course that isn't due, so
        // that it can be ended early.
        run: () => openHealthNetModal('finish', { patientId, ordonnanceId: id }),
      },
    status === 'sent' && {
      label: t('healthNet.files.reject', 'Rejeté par la CNS'),
      isFinal: true,
      // Sends nothing yet, because the action needs a reason, which the form asks for first.
      run: () => setRejecting(true),
    },
    (status === 'done' || status === 'closed') && {
      label: t('healthNet.ordonnance.reopen', 'Rouvrir'),
      // Runs at once without a question, unlike the deletion.
      run: () => reopen.mutate({ id }),
    },
  ].filter((item) => !!item);
  // An item is coloured red if it has the isFinal key at all, whatever its value. Labels serve as
  // keys, so no two items shown together may share one.
  return (
    <>
      {items.length > 0 && (
        <Menu position="top-start">
          <Menu.Target>
            <Button variant="default" aria-label={t('healthNet.more', 'Autres actions')}>
              <IconDots size={18} />
            </Button>
          </Menu.Target>
          <Menu.Dropdown>
            {items.map(({ label, run, ...item }) => (
              <Menu.Item key={label} color={'isFinal' in item ? 'red' : undefined} onClick={run}>
                {label}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
      )}
      {isRejecting && (
        <Dialog title={t('healthNet.files.reject', 'Rejeté par la CNS')} onClose={() => setRejecting(false)}>
          <RejectionForm
            onReject={(reason) => reject.mutateAsync({ id, reason })}
            onClose={() => setRejecting(false)}
          />
        </Dialog>
      )}
    </>
  );
}
