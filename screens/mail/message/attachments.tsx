import { Alert, Button, Group, Menu, Text } from '@mantine/core';
import {
  IconAlertTriangle,
  IconCheck,
  IconChevronDown,
  IconDownload,
  IconPaperclip,
} from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { extensionOfName } from '#shared/files/file-types.ts';
import type { MailAttachment } from '#shared/mail/mail.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { FilePreviewFrame, PreviewButton } from '../../files/preview/preview-frame.tsx';
import { useSlice } from '../../record/store/observable.ts';
import { attachmentUrl, base64Of, download } from '../bytes.ts';
import { formatSize } from '../format.ts';
import type { MessageRow } from '../mailbox/list-store.ts';
import type { MailSession } from '../mailbox/session.ts';
import { MailPatientPicker, patientKey, usePatientLabel } from '../patient-picker.tsx';
import type { ScopePatient } from '../scope.ts';

interface Props {
  row: MessageRow;
  session: MailSession;
  /** Offered as the records to save to. None for a sender who isn't verified. */
  patients: ScopePatient[];
}

export function Attachments({ attachments, ...props }: Props & { attachments: MailAttachment[] }) {
  if (attachments.length === 0) return null;
  return (
    <Group gap="sm" mah="10rem" flex="none" style={{ overflowY: 'auto' }}>
      {attachments.map((attachment) =>
        attachment.kind === 'blocked' ? (
          <Alert
            key={attachment.partId}
            color="red"
            p="sm"
            w="100%"
            icon={<IconAlertTriangle />}
            style={{ overflowWrap: 'anywhere' }}
          >
            <b>{attachment.name}</b> · {refusalText('mail_blocked')}
          </Alert>
        ) : (
          <AttachmentChip key={attachment.partId} attachment={attachment} {...props} />
        ),
      )}
    </Group>
  );
}

function AttachmentChip({ attachment, row, session, patients }: Props & { attachment: MailAttachment }) {
  const { t } = useTranslation();
  const labelOf = usePatientLabel();
  const { partId, name, size, kind } = attachment;
  const url = attachmentUrl(row, partId);
  const savedKey = `${row.key} ${partId}`;
  const savedTo = useSlice(session, ({ saved }) => saved[savedKey]);
  const [isOpen, setOpen] = useState(false);
  const [isPicking, setPicking] = useState(false);
  const savedText = (patient: string) =>
    t('mail.savedToRecord', 'Classé dans le dossier de {{patient}}', { patient });
  const save = useMutation({
    async mutationFn({ doctor, patientId, address }: ScopePatient) {
      // Another doctor's database can't reach this mailbox, so it gets the bytes.
      const file =
        doctor === row.doctor
          ? { ref: row.ref, partId }
          : { name, data: await base64Of(await fetchFile(url)) };
      await makeRequest('mail-save-to-record', { patientId, address, ...file }, doctor);
    },
    onSuccess(_, patient) {
      session.set({ saved: { ...session.state.saved, [savedKey]: labelOf(patient) } });
      notifySuccess(savedText(labelOf(patient)));
    },
    onError: notifyError,
  });
  const saveCopy = () => download('save-mail-attachment', name, url, row.doctor).catch(notifyError);
  const downloadLabel = t('historyRowMenu.download', 'Télécharger');
  const saveLabel = t('mail.saveToRecord', 'Classer dans le dossier');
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
        {t('mail.anotherPatient', 'Choisir un patient…')}
      </Menu.Item>
    </>
  );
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
          {saveItems}
          <Menu.Divider />
          <Menu.Item onClick={saveCopy}>{downloadLabel}</Menu.Item>
        </Menu.Dropdown>
      </Menu>
      {isOpen && (
        <FilePreviewFrame
          title={name}
          subtitle={<Text c="dimmed">{formatSize(size)}</Text>}
          actions={<PreviewButton icon={IconDownload} label={downloadLabel} onClick={saveCopy} />}
          footer={
            savedTo ? (
              <Text>{savedText(savedTo)}</Text>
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
          <DocumentPreview
            bytes={url}
            name={name}
            type={attachment.previewType === 'text' ? 'txt' : extensionOfName(name)}
          />
        </FilePreviewFrame>
      )}
      {isPicking && (
        <MailPatientPicker
          onClose={() => setPicking(false)}
          onPick={(patient) => {
            setPicking(false);
            save.mutate(patient);
          }}
        />
      )}
    </>
  );
}
