/*
 * Shows one message with its header, its actions, the sender's patients, its attachments and its
 * body. The header comes from the list's row and is there at once, while the body and all that
 * depends on it wait for the "mail-message" answer. Changes to flags and folders go through the
 * actions passed in. The sender's verification decides which warning appears and whether matching
 * patients are offered for saving attachments.
 */
import { ActionIcon, Alert, Anchor, Button, Group, Menu, Text, Title, Tooltip } from '@mantine/core';
import {
  IconArchive,
  IconArrowBackUp,
  IconArrowBackUpDouble,
  IconArrowForwardUp,
  IconDots,
  IconFlag,
  IconFlagFilled,
  IconPrinter,
  IconShieldQuestion,
  IconTrash,
} from '@tabler/icons-react';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import type { MailFolder, MessageDetail } from '#shared/mail/mail.ts';
import { useOpenDoctorDossier } from '../../agenda/open-dossier.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { PreviewButton } from '../../files/preview/preview-frame.tsx';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePermission } from '../../shell/context.ts';
import { Loading } from '../../ui/pages/states.tsx';
import type { ReplyMode } from '../compose/compose.ts';
import { MailFailure } from '../failure.tsx';
import { addressList, folderLabel, fullAddress, subjectOf } from '../format.ts';
import type { MessageActions } from '../mailbox/actions.ts';
import { archive } from '../mailbox/folders.ts';
import type { MessageRow } from '../mailbox/list-store.ts';
import type { MailSession } from '../mailbox/session.ts';
import { patientKey, usePatientLabel } from '../patient-picker.tsx';
import { ScopeContext, type ScopePatient, useSenderPatients } from '../scope.ts';
import { Attachments } from './attachments.tsx';
import { MessageSourceModal, PrintMessageModal, recipientsLine } from './dialogs.tsx';
import { MailFrame } from './mail-frame.tsx';

interface Props {
  row: MessageRow;
  session: MailSession;
  actions: MessageActions;
  /**
   * When empty, the menu leaves out the heading as well.
   */
  moveTargets: MailFolder[];
  /**
   * Gets the loaded message, not the row, so it can't be called before the answer is there.
   */
  onReply(mode: ReplyMode, message: MessageDetail): void;
  onMailTo(link: string): void;
}

/** One message. Its header and actions come from the list, so one that can't be shown can still be deleted. */
export function MessageViewer({ row, session, actions, moveTargets, onReply, onMailTo }: Props) {
  const { t } = useTranslation();
  // Reading doesn't mark the message as seen; the effect below does. An answer never goes stale,
  // so the body isn't fetched again while it is cached, which lasts for 60,000 ms, one minute,
  // after the viewer has let go of it.
  const read = useAnswer(
    'mail-message',
    { ref: row.ref, markSeen: false },
    { doctor: row.doctor, staleTime: Infinity, gcTime: 60_000 },
  );
  // Undefined while loading and after a failed first read. Whatever needs the body or the
  // verification checks it first.
  const message = read.data?.message;
  // Also for a message that comes from the cache after it was marked unread.
  useEffect(() => {
    // The effect depends only on whether there is a message, and must not depend on row.seen.
    // "Mark as unread" sets seen to false while the message is open, and an effect that ran on
    // that change would undo it at once.
    if (message && !row.seen) void actions.setFlags([row], { seen: true });
  }, [Boolean(message)]);
  // Empty if the message names no sender.
  const sender = row.from?.address ?? '';
  const patients = useSenderPatients([sender])(sender);
  // The source needs just the row and opens even if the message couldn't be read. Printing also
  // needs the message, which is checked again where the dialog is drawn.
  const [dialog, setDialog] = useState<'print' | 'source' | null>(null);
  // Gives props to spread into the three buttons, so that they share one rule: disabled until the
  // message is loaded, then a click passes on the mode.
  const reply = (mode: ReplyMode) => ({
    disabled: !message,
    onClick: () => message && onReply(mode, message),
  });
  // Only addresses that differ from the sender's are worth a line. With sender A and replies to A
  // and B, the line names B. Both sides are normalized, so a mere difference in spelling that this
  // evens out doesn't count. If nothing is left, the line isn't drawn.
  const replyTo =
    message?.replyTo.filter(({ address }) => normalizeAddress(address) !== normalizeAddress(sender)) ?? [];

  // There are three cases for the sender. Verified shows no warning. Checked but not verified
  // shows the yellow alert. Neither checked nor verified shows the small icon beside the name. The
  // patients are listed in all three, but only a verified sender passes them on to the
  // attachments; otherwise a record has to be picked by hand. Below the header a loaded message
  // goes before an error, so one that is cached stays readable.
  return (
    <>
      <Group gap="xs">
        <Button variant="default" leftSection={<IconArrowBackUp size={16} />} {...reply('reply')}>
          {t('mail.reply', 'Répondre')}
        </Button>
        <PreviewButton
          icon={IconArrowBackUpDouble}
          label={t('mail.replyAll', 'Répondre à tous')}
          {...reply('replyAll')}
        />
        <PreviewButton
          icon={IconArrowForwardUp}
          label={t('mail.forward', 'Transférer')}
          {...reply('forward')}
        />
        <Group gap="xs" ml="auto">
          <PreviewButton
            icon={row.flagged ? IconFlagFilled : IconFlag}
            label={t('mail.flag', 'Suivre')}
            aria-pressed={row.flagged}
            onClick={() => actions.setFlags([row], { flagged: !row.flagged })}
          />
          <PreviewButton
            icon={IconPrinter}
            label={t('historyRowMenu.print', 'Imprimer')}
            disabled={!message}
            onClick={() => setDialog('print')}
          />
          {actions.canMove([row], archive) && (
            <PreviewButton
              icon={IconArchive}
              label={t('mail.archive', 'Archiver')}
              onClick={() => actions.move([row], archive)}
            />
          )}
          <PreviewButton
            icon={IconTrash}
            label={t('mail.delete', 'Supprimer')}
            onClick={() => actions.remove([row])}
          />
          <Menu position="bottom-end">
            <Menu.Target>
              <ActionIcon aria-label={t('mail.moreActions', 'Autres actions')}>
                <IconDots size={18} />
              </ActionIcon>
            </Menu.Target>
            <Menu.Dropdown mah="70vh" style={{ overflowY: 'auto' }}>
              <Menu.Item onClick={() => actions.setFlags([row], { seen: false })}>
                {t('mail.markUnread', 'Marquer comme non lu')}
              </Menu.Item>
              <Menu.Item onClick={() => setDialog('source')}>
                {t('mail.sourceTitle', 'Source du message')}
              </Menu.Item>
              {moveTargets.length > 0 && <Menu.Label>{t('mail.moveTo', 'Déplacer vers')}</Menu.Label>}
              {moveTargets.map((folder) => (
                <Menu.Item key={folder.id} onClick={() => actions.move([row], folder)}>
                  {folderLabel(folder)}
                </Menu.Item>
              ))}
            </Menu.Dropdown>
          </Menu>
        </Group>
      </Group>
      <div style={{ overflowWrap: 'anywhere' }}>
        <Title order={2} lineClamp={3} mb="xs">
          {subjectOf(row)}
        </Title>
        <Group justify="space-between" gap="xs">
          <Group gap="xs" wrap="nowrap">
            <Text fw={500}>{row.from && fullAddress(row.from)}</Text>
            {message && !message.senderVerified && !message.senderChecked && <UncheckedSender />}
          </Group>
          <Text c="dimmed">{printedMoment(row.date ?? '')}</Text>
        </Group>
        <Text c="dimmed" lineClamp={3}>
          {recipientsLine(row)}
        </Text>
        {replyTo.length > 0 && (
          <Text>{t('mail.replyToLine', 'Les réponses vont à : {{to}}', { to: addressList(replyTo) })}</Text>
        )}
        <MessagePatients patients={patients} />
      </div>
      {message && !message.senderVerified && message.senderChecked && (
        <Alert color="yellow" p="sm" flex="none" icon={<IconShieldQuestion />}>
          {t('mail.senderUnverified', 'Expéditeur non vérifié : ce message peut venir de quelqu’un d’autre.')}
        </Alert>
      )}
      <WindowDoctor value={row.doctor}>
        {message ? (
          <>
            <Attachments
              {...{ row, session }}
              attachments={message.attachments}
              patients={message.senderVerified ? patients : []}
            />
            {message.hasPictures && (
              <Text size="xs" c="dimmed">
                {t('mail.picturesHidden', 'Les images de ce message ne sont pas affichées.')}
              </Text>
            )}
            <MailFrame content={message} onMailTo={onMailTo} />
          </>
        ) : read.error ? (
          <MailFailure error={read.error} retry={read.refetch} />
        ) : (
          <Loading />
        )}
        {dialog === 'source' && <MessageSourceModal row={row} onClose={() => setDialog(null)} />}
        {dialog === 'print' && message && (
          <PrintMessageModal message={message} onClose={() => setDialog(null)} />
        )}
      </WindowDoctor>
    </>
  );
}

/** Some servers check no sender. A warning on each message would teach people to overlook the real ones. */
function UncheckedSender() {
  const { t } = useTranslation();
  // Used as the tooltip and as the icon's accessible name, since the icon has no text beside it.
  const label = t('mail.senderUnchecked', 'Cette messagerie ne vérifie pas les expéditeurs.');
  return (
    <Tooltip label={label} withArrow>
      <IconShieldQuestion size={16} role="img" aria-label={label} color="var(--mantine-color-dimmed)" />
    </Tooltip>
  );
}

/** The patients who have the sender's address. In the doctor's own mail, Ctrl opens a record in a new tab. */
function MessagePatients({ patients }: { patients: ScopePatient[] }) {
  const { t } = useTranslation();
  const labelOf = usePatientLabel();
  // Decides how a record opens. With a doctor in the scope it opens here. Without one, the
  // patient's own doctor is passed along, as the patients may belong to different doctors.
  const { doctor } = use(ScopeContext);
  // Both hooks run on every render, as React requires, and the click picks one of the two
  // functions.
  const [openHere, openAtDoctor] = [useOpenPatient(), useOpenDoctorDossier()];
  // The permission has to stand first: after "!doctor ||" the hook would be skipped in some
  // renders. Without a doctor in the scope the names are links whatever this permission says; with
  // one and no permission they are plain text.
  const mayOpen = usePermission('patients.profile') || !doctor;
  // Comes after all the hooks, so that their number stays the same when the patients arrive later.
  if (patients.length === 0) return null;
  return (
    <Group gap="sm" align="start" wrap="nowrap">
      <Text c="dimmed" flex="none">
        {t('mail.patientLabel', 'Dossier :')}
      </Text>
      <Group gap="0 1rem">
        {patients.map((patient) =>
          mayOpen ? (
            <Anchor
              key={patientKey(patient)}
              component="button"
              ta="start"
              onClick={({ ctrlKey, metaKey }) =>
                doctor
                  ? openHere(patient.patientId, { inNewTab: ctrlKey || metaKey })
                  : openAtDoctor(patient.doctor, patient.patientId).catch(notifyError)
              }
            >
              {labelOf(patient)}
            </Anchor>
          ) : (
            <span key={patientKey(patient)}>{labelOf(patient)}</span>
          ),
        )}
      </Group>
    </Group>
  );
}
