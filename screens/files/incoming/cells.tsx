/*
 * Draws the cells and row buttons of the list of incoming documents. The caller keeps which row is
 * being edited, and the patient cell swaps its text for a picker in that row. Assigning a patient,
 * linking to one and creating one go through the filing object that is passed in, while importance
 * and the read mark are sent from here as actions. The importance button is built by a hook that
 * returns plain props, so the preview can draw the same button in its own style.
 */
import { Text } from '@mantine/core';
import {
  type Icon,
  IconArrowRight,
  IconCircleCheck,
  IconCircleCheckFilled,
  IconFlag,
  IconFlagFilled,
  IconPencil,
  IconUserPlus,
} from '@tabler/icons-react';
import { type ComponentProps, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { patientNameOf } from '#shared/documents/people.ts';
import { useAction } from '../../data/operations.ts';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { NamedIcon } from '../../ui/forms/named-icon.tsx';
import { LabStatus } from '../lab-results/lab-status.tsx';
import type { useFileLabels } from '../labels.ts';
import { type DocumentView, displayTitle } from '../stored/stored-document.ts';
import { ViewBadges } from '../stored/view-badges.tsx';
import classes from './incoming.module.css';
import { documentOf, identityFileOf, type Notice } from './notice.ts';
import type { Filing } from './use-filing.ts';

interface DocumentProps {
  notice: Notice;
  labels: ReturnType<typeof useFileLabels>['labelsById'];
  onOpen(view: DocumentView): void;
}

export function DocumentCell({ notice, labels, onOpen }: DocumentProps) {
  // A missing type falls back to 0, the number that the edit form uses for "no label". When the
  // map has no entry, the icon is left out.
  const label = labels.get(notice.content_type ?? 0);
  const document = documentOf(notice);
  return (
    <div className={classes.cell}>
      <span title={displayTitle(document)}>{displayTitle(document)}</span>
      <ViewBadges tabIndex={-1} {...{ document, onOpen }} />
      <LabStatus status={notice.regibox_examination_status} />
      {label && <NamedIcon name={label.icon} color={label.color} title={label.name} />}
    </div>
  );
}

/** The props of the button that marks a document as important, or no longer. */
export function useImportance({ notification_id: id, status }: Notice) {
  const { t } = useTranslation();
  const change = useAction('set-notification-status');
  const isImportant = status === 'important';
  return {
    icon: isImportant ? IconFlagFilled : IconFlag,
    color: isImportant ? 'red' : undefined,
    label: isImportant
      ? t('notificationsPage.unmarkImportant', 'Ne plus marquer comme important')
      : t('notificationsPage.markImportant', 'Marquer comme important'),
    disabled: change.isPending,
    // Toggles against the status that was last read: 'important' becomes null, and any other
    // status is replaced by 'important'. The button is disabled while this runs, so a double click
    // doesn't send the change twice.
    onClick: () => change.mutate({ id, status: isImportant ? null : 'important' }),
  };
}

interface PatientProps {
  notice: Notice;
  filing: Filing;
  isEditing: boolean;
  setEditing(isEditing: boolean): void;
}

export function PatientCell(props: PatientProps) {
  const { t } = useTranslation();
  const { notice } = props;
  const { patient_id: patientId } = notice;
  // Tested before the missing patient, so that a document without one can be given one in this
  // same cell.
  if (props.isEditing) return <PatientEditor {...props} />;
  if (patientId === null) {
    return (
      <Text span c="dimmed">
        {t('notificationsPage.noPatient', 'Sans patient')}
      </Text>
    );
  }
  return (
    <span title={notice.patient_full_name ?? undefined}>
      <PatientName
        surname={notice.patient_surname}
        fullName={patientNameOf(notice)}
        firstName={notice.patient_name}
      />
    </span>
  );
}

function PatientEditor({ notice, filing, setEditing }: PatientProps) {
  const { t } = useTranslation();
  // The field hides whom a colleague chooses meanwhile.
  const [before] = useState(notice.patient_id);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps a click on an option from opening the row
    <div
      onClick={(event) => event.stopPropagation()}
      onKeyDown={({ key }) => key === 'Escape' && setEditing(false)}
    >
      <PatientPicker
        autoFocus
        size="xs"
        aria-label={t('notificationsPage.editPatient', 'Choisir le patient')}
        value={notice.patient_id}
        onChange={(chosen) => {
          // Clearing the field or choosing the same patient sends nothing. The value of before was
          // fixed when the editor opened and doesn't follow later reads: if the row had patient 12
          // then, a colleague moves it to 15 and 20 is chosen here, the request carries 12 as
          // before, not 15.
          if (chosen !== null && chosen !== notice.patient_id)
            filing.assign({ fileId: notice.file_id, patientId: chosen, before });
          // Closes after any choice, without waiting for the assignment to finish.
          setEditing(false);
        }}
      />
    </div>
  );
}

interface ActionsProps {
  notice: Notice;
  filing: Filing;
  onEditPatient(): void;
}

export function NoticeActions({ notice, filing, onEditPatient }: ActionsProps) {
  const { t } = useTranslation();
  const importance = useImportance(notice);
  const mark = useAction('mark-notifications');
  const { patient_id: patientId, read_at } = notice;
  const isRead = read_at !== null;
  // Either change locks both toggles until it is done. This value is passed after the spread of
  // importance below, so it replaces the narrower disabled that the hook returns.
  const disabled = importance.disabled || mark.isPending;
  // The arrow needs a patient and the create button needs a document without one, since
  // identityFileOf gives null as soon as a patient is set. The two therefore never stand side by
  // side.
  return (
    <div className={classes.buttons}>
      {patientId !== null && <RowButton icon={IconArrowRight} {...filing.linkTo(patientId)} />}
      {identityFileOf(notice) && (
        <RowButton
          icon={IconUserPlus}
          label={t('notificationsPage.addPatient', 'Créer le patient')}
          onClick={() => filing.createPatient(notice)}
        />
      )}
      <RowButton
        icon={IconPencil}
        label={t('notificationsPage.editPatient', 'Choisir le patient')}
        onClick={onEditPatient}
      />
      <RowButton {...importance} disabled={disabled} />
      <RowButton
        icon={isRead ? IconCircleCheckFilled : IconCircleCheck}
        label={
          isRead
            ? t('notificationsPage.markUnread', 'Marquer comme non lu')
            : t('notificationsPage.markRead', 'Marquer comme lu')
        }
        disabled={disabled}
        onClick={() => mark.mutate({ ids: [notice.notification_id], isRead: !isRead })}
      />
    </div>
  );
}

/**
 * The color is the name of a Mantine colour and not a CSS value, because it becomes part of a
 * variable name: 'red' reads --mantine-color-red-light-color. The label serves both as tooltip and
 * as accessible name, as the button shows only an icon.
 */
type ButtonProps = { icon: Icon; label: string; color?: string } & Pick<
  ComponentProps<'button'>,
  'onClick' | 'onContextMenu' | 'disabled'
>;

/**
 * The table is one tab stop. The keyboard reaches the same actions in the preview. A plain button, because a page of
 * rows has a hundred of them.
 */
const RowButton = ({ icon: Shape, label, color = 'gray', ...button }: ButtonProps) => (
  <button
    type="button"
    tabIndex={-1}
    aria-label={label}
    title={label}
    style={{ color: `var(--mantine-color-${color}-light-color)` }}
    {...button}
  >
    <Shape size={16} />
  </button>
);
