/*
 * Lets the user write one mail, then send it, keep it as a draft or give it up. The message itself
 * lives in the session: edits to its fields and attachments go through one function, which puts a
 * new copy there, while local state holds only what concerns the form, such as the open picker or
 * a refused file. Files come from the computer, and documents from a record in two steps, first
 * the patient and then the documents. Sending checks the addresses here and then hands over the
 * session, whose busy flag and failure come back to the form as slices.
 */
import { Alert, Button, FileButton, Group, Pill, Select, Textarea, TextInput } from '@mantine/core';
import { IconFolder, IconPaperclip } from '@tabler/icons-react';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEmail } from '#shared/email.ts';
import { splitAddresses } from '#shared/mail/addresses.ts';
import { mailLimits } from '#shared/mail/mail.ts';
import { Refusal } from '../../data/bridge.ts';
import { useSlice } from '../../data/observable.ts';
import { refusalText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { askToGiveUp } from '../../ui/pages/unsaved.ts';
import { isUnconfirmed, MailFailure } from '../failure.tsx';
import type { MailSession } from '../mailbox/session.ts';
import { MailPatientPicker } from '../patient-picker.tsx';
import { ScopeContext, type ScopePatient, useSenderPatients } from '../scope.ts';
import { AddressField } from './address-field.tsx';
import { type Compose, type ComposeAttachment, filesIn, switchComposeSignature } from './compose.ts';
import { MarkSent } from './mark-sent.tsx';
import { RecordAttachmentPicker } from './record-picker.tsx';
import { putAside, sendComposedMessage } from './submit.ts';

export function ComposeEditor({ session, compose }: { session: MailSession; compose: Compose }) {
  const { t } = useTranslation();
  const { sources } = use(ScopeContext);
  const isBusy = useSlice(session, (state) => state.isBusy);
  const sendFailure = useSlice(session, (state) => state.sendFailure);
  const [fileError, setFileError] = useState<unknown>();
  // A refused file hides an earlier send failure until the next choice of files or the next
  // attempt to send clears it.
  const error = fileError ?? sendFailure;
  // Address errors stay hidden until the first attempt to send, so that a half-typed address isn't
  // marked as wrong.
  const [isTried, setTried] = useState(false);
  // Read only when the editor mounts. From then on the button can open the copy fields, and
  // nothing folds them up again, even if both are emptied.
  const [showsCopies, setShowsCopies] = useState(Boolean(compose.cc || compose.bcc));
  // Steps of attaching from a record: null is closed, 'patient' shows the patient picker, and a
  // picked patient shows that patient's documents.
  const [picking, setPicking] = useState<'patient' | ScopePatient | null>(null);
  const recipients = splitAddresses(compose.to).filter(isEmail);
  // The hook runs once per render. The function it returns is what flatMap calls for each valid
  // recipient, and the patients found are suggested first when a document is to be attached.
  const patients = recipients.flatMap(useSenderPatients(recipients));
  const body = useRef<HTMLTextAreaElement>(null);
  // Runs on mount only. An answer has its recipient already, so the cursor goes to the very start
  // of the text, above the signature and the quote. Without a recipient the address field takes
  // the focus instead.
  useEffect(() => {
    if (!compose.to) return;
    body.current?.focus();
    body.current?.setSelectionRange(0, 0);
    body.current?.scrollTo(0, 0);
  }, []);

  // Builds on the message of the current render, so two calls within one event would lose the
  // first one's changes: pass everything in one call. While the session is busy an edit is
  // dropped, so that the message can't change under a running send. The new sendId makes the
  // edited message count as another one.
  function change(changes: Partial<Compose>) {
    if (!isBusy)
      session.set({ compose: { ...compose, ...changes, isChanged: true, sendId: crypto.randomUUID() } });
  }
  const attach = (items: ComposeAttachment[]) => change({ attachments: [...compose.attachments, ...items] });
  // Takes all of the chosen files or none. The sum covers the files already attached from this
  // computer plus the new ones; attachments carried over from a mail and documents of a record
  // don't count here.
  function attachFiles(files: File[]) {
    const isTooLarge =
      [...filesIn(compose), ...files].reduce((sum, { size }) => sum + size, 0) > mailLimits.attachments;
    // A choice that fits, or an empty one, also takes away the refusal of an earlier choice.
    setFileError(isTooLarge ? new Refusal('attachment_too_large') : undefined);
    if (!isTooLarge && files.length) attach(files.map((file) => ({ kind: 'file', name: file.name, file })));
  }
  const resetChooser = useRef<() => void>(null);
  // Looks at the three fields together, so a message with nothing but a blind copy may be sent.
  const hasRecipient = splitAddresses([compose.to, compose.cc, compose.bcc].join()).length > 0;
  // An empty list passes "every", so empty copy fields are fine. An empty "to" is wrong only when
  // the copy fields are empty too, and the error then shows at "to".
  const isWrong = (name: 'to' | 'cc' | 'bcc') =>
    !splitAddresses(compose[name]).every(isEmail) || (name === 'to' && !hasRecipient);
  const addresses = (name: 'to' | 'cc' | 'bcc') => ({
    value: compose[name],
    error: isTried && isWrong(name) && refusalText('recipient_invalid'),
    onChange: (value: string) => change({ [name]: value }),
  });
  // The checks read the message of this render and don't wait for setTried, which only makes the
  // errors visible. The promise isn't awaited: progress and failure reach the form through the
  // session.
  function send() {
    setTried(true);
    setFileError(undefined);
    if (!isWrong('to') && !isWrong('cc') && !isWrong('bcc')) void sendComposedMessage(session, sources);
  }
  // Only a changed message asks before it is given up. An untouched answer or draft closes at
  // once.
  async function cancel() {
    if (!compose.isChanged || (await askToGiveUp())) session.set({ compose: null });
  }

  return (
    <>
      <Form
        guard={false}
        submit={t('mail.send', 'Envoyer')}
        isBusy={isBusy}
        onSubmit={send}
        onCancel={cancel}
        beside={
          <Button variant="default" disabled={isBusy} onClick={() => putAside(session, compose)}>
            {t('mail.saveDraft', 'Garder en brouillon')}
          </Button>
        }
      >
        {(sources.length > 1 || sources[0]?.key !== compose.sourceKey) && (
          <Select
            label={t('mail.from', 'De')}
            allowDeselect={false}
            data={sources.map(({ key, account }) => ({
              value: key,
              label: account.email,
              disabled: !account.canSend,
            }))}
            value={compose.sourceKey}
            onChange={(chosen) =>
              change(switchComposeSignature(compose, sources.find(({ key }) => key === chosen)!))
            }
          />
        )}
        <Group gap="sm" align="start" wrap="nowrap">
          <AddressField label={t('mail.to', 'À')} autoFocus={!compose.to} {...addresses('to')} />
          {!showsCopies && (
            <Button variant="subtle" mt="xl" onClick={() => setShowsCopies(true)}>
              Cc
            </Button>
          )}
        </Group>
        {showsCopies && (
          <Group gap="sm" align="start">
            <AddressField label="Cc" {...addresses('cc')} />
            <AddressField label={t('mail.bcc', 'Cci')} {...addresses('bcc')} />
          </Group>
        )}
        <TextInput
          label={t('mail.subject', 'Objet')}
          maxLength={mailLimits.subject}
          value={compose.subject}
          onChange={(event) => change({ subject: event.currentTarget.value })}
        />
        <Textarea
          ref={body}
          aria-label={t('mail.text', 'Texte du message')}
          styles={{
            input: { height: `max(9rem, 100vh - ${showsCopies || sources.length > 1 ? 36 : 30}rem)` },
          }}
          value={compose.text}
          onChange={(event) => change({ text: event.currentTarget.value })}
        />
        <Group gap="sm">
          <FileButton
            multiple
            resetRef={resetChooser}
            onChange={(files) => {
              attachFiles(files);
              // Without the reset the browser reports no change when the same file is chosen
              // again, for example after its pill was removed.
              resetChooser.current?.();
            }}
          >
            {(button) => (
              <Button variant="default" leftSection={<IconPaperclip size={16} />} {...button}>
                {t('mail.attachFile', 'Joindre un fichier')}
              </Button>
            )}
          </FileButton>
          <Button
            variant="default"
            leftSection={<IconFolder size={16} />}
            onClick={() => setPicking('patient')}
          >
            {t('mail.attachFromRecord', 'Joindre du dossier')}
          </Button>
          {compose.attachments.map((item, at) => (
            <Pill
              key={at}
              size="md"
              withRemoveButton
              removeButtonProps={{
                'aria-label': t('mail.detach', 'Retirer {{name}}', { name: item.name }),
                'aria-hidden': false,
                tabIndex: 0,
              }}
              onRemove={() => change({ attachments: compose.attachments.filter((other) => other !== item) })}
            >
              {item.name}
            </Pill>
          ))}
          <MarkSent
            compose={compose}
            isDisabled={isBusy}
            // The message stays the same one, of which a repetition is recognised.
            onChange={(marksSent) => session.set({ compose: { ...compose, marksSent } })}
          />
        </Group>
        {compose.leftOut.length > 0 && (
          <Alert color="yellow">
            {t('mail.leftOut', 'Bloqué, donc non joint : {{names}}', { names: compose.leftOut.join(', ') })}
          </Alert>
        )}
        {Boolean(error) && (
          <MailFailure
            error={error}
            title={
              isUnconfirmed(error)
                ? t('invoiceEmails.result.unconfirmed', 'Envoi non confirmé : l’e-mail est peut-être parti.')
                : undefined
            }
          />
        )}
      </Form>
      {picking === 'patient' && (
        <MailPatientPicker suggested={patients} onPick={setPicking} onClose={() => setPicking(null)} />
      )}
      {picking && picking !== 'patient' && (
        <RecordAttachmentPicker
          patient={picking}
          onClose={() => setPicking(null)}
          onAttach={(items) => {
            // Adds the whole choice in one change, behind the attachments that are already there.
            attach(items);
            setPicking(null);
          }}
        />
      )}
    </>
  );
}
