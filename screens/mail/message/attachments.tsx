/*
 * Shows a message's attachments as chips from which they can be previewed, downloaded or saved to
 * a patient's record. A file already known to be blocked becomes a red notice, and every other one
 * gets a chip with its own preview, patient picker and save request. The bytes are fetched only
 * once the preview is opened. Where a file was saved goes into the session, not the chip, so the
 * check mark is still there when the message is shown again.
 */
import { Alert, Button, Group, Menu, Text } from '@mantine/core';
import {
  IconAlertTriangle,
  IconCheck,
  IconChevronDown,
  IconDownload,
  IconPaperclip,
} from '@tabler/icons-react';
import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { extensionOfName } from '#shared/files/file-types.ts';
import type { MailAttachment } from '#shared/mail/mail.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useSlice } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';
import { RequestKey } from '../../data/request-key.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { FilePreviewFrame, PreviewButton } from '../../files/preview/preview-frame.tsx';
import { usePermission } from '../../shell/context.ts';
import { formatSize } from '../../ui/file-size.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { attachmentUrl, download } from '../bytes.ts';
import { isRefusal } from '../failure.tsx';
import type { MessageRow } from '../mailbox/list-store.ts';
import type { MailSession } from '../mailbox/session.ts';
import { MailPatientPicker, patientKey, usePatientLabel } from '../patient-picker.tsx';
import type { ScopePatient } from '../scope.ts';

interface Props {
  /**
   * Its key, ref and doctor identify the message in the saved map and in the requests.
   */
  row: MessageRow;
  session: MailSession;
  /** Offered as the records to save to. None for a sender who isn't verified. */
  patients: ScopePatient[];
}

export function Attachments({ attachments, ...props }: Props & { attachments: MailAttachment[] }) {
  // Nothing at all is drawn, so that the parent's layout gets no empty row with its gap.
  if (attachments.length === 0) return null;
  return (
    <Group gap="sm" mah="10rem" flex="none" style={{ overflowY: 'auto' }}>
      {attachments.map((attachment) =>
        attachment.kind === 'blocked' ? (
          <Blocked key={attachment.partId} name={attachment.name} />
        ) : (
          <AttachmentChip key={attachment.partId} attachment={attachment} {...props} />
        ),
      )}
    </Group>
  );
}

/**
 * Stands in for a chip in two cases: the attachment is listed as blocked, or a preview or save was
 * refused with "mail_blocked".
 */
const Blocked = ({ name }: { name: string }) => (
  <Alert color="red" p="sm" w="100%" icon={<IconAlertTriangle />} style={{ overflowWrap: 'anywhere' }}>
    <b>{name}</b> · {refusalText('mail_blocked')}
  </Alert>
);

/**
 * With the kind "preview" the name opens the preview and a separate arrow opens the menu. With
 * other kinds the whole chip opens the menu. Both forms use the same save mutation, so a save
 * started in one place shows as loading or disabled in the others.
 */
function AttachmentChip({ attachment, row, session, patients }: Props & { attachment: MailAttachment }) {
  const { t } = useTranslation();
  const labelOf = usePatientLabel();
  const { partId, name, size, kind } = attachment;
  // Serves the preview, its cache key and the download alike.
  const url = attachmentUrl(row, partId);
  // Part ids are only told apart within a message, hence the message key in front: row key "k" and
  // part "2" give "k 2".
  const savedKey = `${row.key} ${partId}`;
  // Undefined until the file has been saved. The session doesn't keep this map across a reload, so
  // the check mark is gone after one.
  const savedTo = useSlice(session, ({ saved }) => saved[savedKey]);
  const [isOpen, setOpen] = useState(false);
  const [isPicking, setPicking] = useState(false);
  // Fetched on first opening and never stale, so reopening the preview uses the same bytes. The
  // chip goes on observing the query while the preview is closed. With a gcTime of 0 the bytes are
  // dropped once the chip is gone.
  const content = useQuery({
    queryKey: ['mail-attachment-content', url],
    // Passing the signal on lets the query cancel a fetch that is still running when the chip goes
    // away.
    queryFn: ({ signal }) => fetchFile(url, signal),
    enabled: isOpen,
    staleTime: Infinity,
    gcTime: 0,
  });
  const savedText = (patient: string) =>
    t('mail.savedToRecord', 'Classé dans le dossier de {{patient}}', { patient });
  // Without this permission the menu holds just the download, and the preview has no footer.
  const mayFile = usePermission('patients.profile');
  // Made in a state initializer, so one object lasts through all renders of the chip and every
  // save attempt goes through it.
  const [saving] = useState(() => new RequestKey());
  const save = useMutation({
    async mutationFn({ doctor, patientId, address }: ScopePatient) {
      // The request's body, which hides the outer attachment of the same name inside this
      // function.
      const attachment = { ref: row.ref, partId, patientId, address };
      // The request always runs for the doctor who has the patient. If that is also the message's
      // doctor, the ref is enough. Otherwise "from" says whose mail the ref belongs to: a message
      // of doctor A saved to a patient of doctor B is sent for B, with "from" set to A.
      await saving.create(
        [doctor, patientId],
        (key): Promise<unknown> =>
          doctor === row.doctor
            ? makeRequest('mail-save-to-record', attachment, doctor, key)
            : makeRequest(
                'mail-save-to-colleague-record',
                { ...attachment, from: row.doctor, name },
                doctor,
                key,
              ),
      );
    },
    onSuccess(_, patient) {
      // The map is read from the session at this moment and copied with the new entry. Two
      // attachments whose saves end one after the other therefore both stay marked. What is stored
      // is the patient's label, ready to be shown, not an id.
      session.set({ saved: { ...session.state.saved, [savedKey]: labelOf(patient) } });
      notifySuccess(savedText(labelOf(patient)));
    },
    onError: notifyError,
  });
  // A disguised file is only found out by its content.
  if (isRefusal(content.error ?? save.error, 'mail_blocked')) return <Blocked name={name} />;
  // Used by the menu and by the preview's button. Neither waits for the promise, so a failure has
  // to be reported here.
  const saveCopy = () => download('save-mail-attachment', name, url, row.doctor).catch(notifyError);
  const downloadLabel = t('historyRowMenu.download', 'Télécharger');
  const saveLabel = t('mail.saveToRecord', 'Classer dans le dossier');
  const pickLabel = t('mail.anotherPatient', 'Choisir un patient…');
  // Only read where there are fewer than two patients. With none it is undefined, and the
  // preview's button opens the picker. With one, the button saves straight to that record and a
  // second button offers the picker. From two on, a menu takes their place.
  const [only] = patients;
  // Once saved, the choices give way to a plain label, so the same attachment isn't offered for
  // saving again. While a save runs, the entries are disabled.
  const saveItems = savedTo ? (
    <Menu.Label>{savedText(savedTo)}</Menu.Label>
  ) : (
    <>
      <Menu.Label>{saveLabel}</Menu.Label>
      {patients.map((patient) => (
        <Menu.Item key={patientKey(patient)} disabled={save.isPending} onClick={() => save.mutate(patient)}>
          {labelOf(patient)}
        </Menu.Item>
      ))}
      <Menu.Item disabled={save.isPending} onClick={() => setPicking(true)}>
        {pickLabel}
      </Menu.Item>
    </>
  );
  // Shared by both forms of the chip, which differ only in what a click does.
  const chip = {
    variant: 'default',
    maw: '22rem',
    title: name,
    leftSection: savedTo ? (
      <IconCheck size={16} color="var(--mantine-color-green-text)" />
    ) : (
      <IconPaperclip size={16} />
    ),
    rightSection: (
      <Text span size="xs" c="dimmed">
        {formatSize(size)}
      </Text>
    ),
    children: name,
  };
  return (
    <>
      <Menu position="bottom-end">
        {kind === 'preview' ? (
          <Button.Group>
            <Button {...chip} onClick={() => setOpen(true)} />
            <Menu.Target>
              <Button
                variant="default"
                px="xs"
                loading={save.isPending}
                aria-label={t('historyRowMenu.label', 'Actions : {{name}}', { name })}
              >
                <IconChevronDown size={16} />
              </Button>
            </Menu.Target>
          </Button.Group>
        ) : (
          <Menu.Target>
            <Button {...chip} loading={save.isPending} />
          </Menu.Target>
        )}
        <Menu.Dropdown>
          {mayFile && saveItems}
          {mayFile && <Menu.Divider />}
          <Menu.Item onClick={saveCopy}>{downloadLabel}</Menu.Item>
        </Menu.Dropdown>
      </Menu>
      {isOpen && (
        <FilePreviewFrame
          title={name}
          subtitle={<Text c="dimmed">{formatSize(size)}</Text>}
          actions={<PreviewButton icon={IconDownload} label={downloadLabel} onClick={saveCopy} />}
          footer={
            !mayFile ? null : savedTo ? (
              <Text>{savedText(savedTo)}</Text>
            ) : patients.length < 2 ? (
              <Group gap="sm">
                <Button
                  loading={save.isPending}
                  onClick={() => (only ? save.mutate(only) : setPicking(true))}
                >
                  {joined(' — ', saveLabel, only && labelOf(only))}
                </Button>
                {only && (
                  <Button variant="default" disabled={save.isPending} onClick={() => setPicking(true)}>
                    {pickLabel}
                  </Button>
                )}
              </Group>
            ) : (
              <Menu position="top-start">
                <Menu.Target>
                  <Button loading={save.isPending}>{saveLabel}</Button>
                </Menu.Target>
                <Menu.Dropdown>{saveItems}</Menu.Dropdown>
              </Menu>
            )
          }
          onClose={() => setOpen(false)}
        >
          <Answered by={content}>
            {(bytes) => (
              <DocumentPreview
                bytes={bytes}
                name={name}
                type={attachment.previewType === 'text' ? 'txt' : extensionOfName(name)}
              />
            )}
          </Answered>
        </FilePreviewFrame>
      )}
      {isPicking && (
        <MailPatientPicker
          onClose={() => setPicking(false)}
          onPick={(patient) => {
            // Closed before the request starts, since its progress is shown on the chip and its
            // outcome as a notification.
            setPicking(false);
            save.mutate(patient);
          }}
        />
      )}
    </>
  );
}
