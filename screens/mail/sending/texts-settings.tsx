/*
 * Edits the sending mailbox and the mail texts of each kind in one form. The stored settings stay
 * untouched while `edits` collects the changes, and the two are merged on each render into what
 * the fields show. Saving checks the texts of all kinds, not just the visible one, and sends the
 * merged settings as a whole. Placeholders from the menu are put in at the caret of the field used
 * last.
 */
import { Button, Group, Menu, Select, Text, Textarea, TextInput } from '@mantine/core';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import {
  defaultEmailTemplates,
  type EmailTemplate,
  type EmailTemplateKind,
  emailTemplateKinds,
  emailTextProblem,
  type InvoiceEmailSettings,
} from '#shared/mail/invoice-emails.ts';
import { type TemplateField, templateFields } from '#shared/mail/templates.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';
import { colon, text, type Text as Wording } from '../../data/text.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { invoiceEmailKindLabel } from './words.ts';

/**
 * Typed over all template fields, so a new one without a name here fails the type check.
 */
const fieldNames: Record<TemplateField, Wording> = {
  patientName: text('invoiceEmails.fields.patientName', 'Nom du destinataire'),
  invoiceNumber: text('invoiceEmails.fields.invoiceNumber', 'Numéro de la facture'),
  invoiceDate: text('invoiceEmails.fields.invoiceDate', 'Date de la facture'),
  amount: text('invoiceEmails.fields.amount', 'Montant'),
  documentTitle: text('invoiceEmails.fields.documentTitle', 'Titre du document'),
  doctorName: text('invoiceEmails.fields.doctorName', 'Nom du médecin'),
};

/** The mailbox that sends invoices and documents, and the texts of these mails. */
export function InvoiceEmailSettingsPanel() {
  return (
    <Answered by={useAnswer('get-invoice-email-settings', {})}>
      {(stored) => <Texts stored={stored} />}
    </Answered>
  );
}

function Texts({ stored }: { stored: InvoiceEmailSettings }) {
  const { t } = useTranslation();
  // While the accounts load, the list is empty and the selection of the sender is disabled.
  const accounts = useAnswer('get-email-accounts', {}).data ?? [];
  // The demo's sender is no account of the list.
  const current = useAnswer('prepare-invoice-emails', { ids: [] }).data?.sender;
  const senders = new Map(accounts.map(({ id, email }) => [id, email]));
  // Only a negative id is added by hand. Without this entry the selection would have no option
  // that matches its value.
  if (current && stored.senderAccountId && stored.senderAccountId < 0)
    senders.set(stored.senderAccountId, current.email);
  const [edits, keepEdits] = useState<Partial<InvoiceEmailSettings>>({});
  // The settings as they were at the first key. Until then, they follow the stored ones.
  const [begun, setBegun] = useState(stored);
  // `isChanged` is declared further down, which works because this function runs from events,
  // after the render has set it. While nothing differs from the stored settings, each edit takes a
  // new snapshot; after that, `begun` stays fixed.
  const setEdits = (next: typeof edits) => {
    if (!isChanged) setBegun(stored);
    keepEdits(next);
  };
  // The merge is shallow: `edits.templates` replaces the whole set. That is why `change` copies
  // the other kinds along.
  const settings = { ...stored, ...edits };
  const [kind, setKind] = useState<EmailTemplateKind>('invoice');
  // Set by a submit that found a mistake, so that no error shows while a text is written for the
  // first time.
  const [isTried, setTried] = useState(false);
  // Opening the menu takes the focus away from the text, so the field used last is remembered here
  // for `insert`.
  const lastFocused = useRef<HTMLInputElement | HTMLTextAreaElement | null>(null);
  const body = useRef<HTMLTextAreaElement>(null);
  // Compares contents, so typing a letter and deleting it again counts as unchanged. The spreads
  // keep the key order of the stored settings, which the comparison of strings relies on.
  const isChanged = JSON.stringify(settings) !== JSON.stringify(stored);
  const labels = {
    sender: t('invoiceEmails.settings.sender', 'Boîte d’envoi'),
    subject: t('mail.subject', 'Objet'),
    body: t('mail.body', 'Message'),
  };
  const save = useRecordEdit('set-invoice-email-settings', {
    record: begun,
    read: (settings: InvoiceEmailSettings) => settings,
    write: (settings) => settings,
    describe(field) {
      // A path such as 'templates.invoice.subject' gives the kind 'invoice' and the name
      // 'subject'. A path without a second part is the sender, whose id is shown as the address of
      // its mailbox.
      const [, kind, name] = field.split('.') as [string, EmailTemplateKind?, string?];
      if (!kind) return { name: labels.sender, show: (id) => senders.get(Number(id)) };
      const label = name === 'subject' ? labels.subject : labels.body;
      return { name: `${invoiceEmailKindLabel(kind)}${colon()} ${label}`, hasLines: name === 'body' };
    },
  });
  const template = settings.templates[kind];
  // Takes a part of a template: one field from typing or `insert`, or both fields when the default
  // text is restored.
  const change = (texts: Partial<EmailTemplate>) =>
    setEdits({ ...edits, templates: { ...settings.templates, [kind]: { ...template, ...texts } } });
  const problem = isTried ? emailTextProblem(template) : null;

  function insert(token: string) {
    // Before a field has had the focus, the placeholder goes to the end of the message.
    const input = lastFocused.current ?? body.current!;
    const { name, value } = input;
    const [start, end] = lastFocused.current
      ? [input.selectionStart!, input.selectionEnd!]
      : [value.length, value.length];
    // The new text must be in the DOM before the caret is set, or the position would be applied to
    // the old text. For 'Bonjour ' with the caret at 8, inserting '{amount}' puts the caret at 16.
    // A selected passage is replaced.
    flushSync(() => change({ [name]: value.slice(0, start) + token + value.slice(end) }));
    input.focus();
    input.setSelectionRange(start + token.length, start + token.length);
  }
  function submit() {
    // The visible kind is checked first, so the form stays on it if it has a mistake. Otherwise
    // the first wrong kind in the list is opened, where its error can be seen.
    const wrong = [kind, ...emailTemplateKinds].find((each) => emailTextProblem(settings.templates[each]));
    setTried(Boolean(wrong));
    if (!wrong)
      return save(settings).then(() => {
        // The edits are dropped only once the save has succeeded; a failed save leaves them in the
        // form.
        keepEdits({});
        notifySuccess(t('invoiceEmails.settings.saved', 'Les réglages des e-mails sont enregistrés.'));
      });
    setKind(wrong);
    return false;
  }
  // The name given to the input is what `insert` reads back to know which text to change. A
  // problem code begins with the name of its field, which places the error under the right one.
  const field = (name: keyof EmailTemplate) => ({
    name,
    value: template[name],
    error: problem?.startsWith(name) && refusalText(problem),
    onChange: (event: { currentTarget: { value: string } }) => change({ [name]: event.currentTarget.value }),
    onFocus(event: { currentTarget: typeof lastFocused.current }) {
      lastFocused.current = event.currentTarget;
    },
  });

  return (
    <Form
      submit={t('mail.save', 'Enregistrer')}
      isComplete={isChanged}
      isChanged={isChanged}
      onSubmit={submit}
    >
      <Text c="dimmed">
        {t(
          'invoiceEmails.settings.description',
          'Les factures, rappels et documents partent de cette boîte, avec ces textes.',
        )}
      </Text>
      <Select
        label={labels.sender}
        placeholder="—"
        allowDeselect={false}
        disabled={senders.size === 0}
        data={[...senders].map(([id, email]) => ({ value: String(id), label: email }))}
        value={settings.senderAccountId?.toString() ?? null}
        onChange={(id) => setEdits({ ...edits, senderAccountId: Number(id) })}
      />
      <SegmentedControl
        data={emailTemplateKinds.map((value) => ({ value, label: invoiceEmailKindLabel(value) }))}
        value={kind}
        onChange={(chosen) => setKind(chosen as EmailTemplateKind)}
      />
      <TextInput label={labels.subject} {...field('subject')} />
      <Textarea ref={body} label={labels.body} autosize minRows={8} maxRows={18} {...field('body')} />
      <Group gap="sm">
        <Menu returnFocus={false}>
          <Menu.Target>
            <Button variant="default">{t('invoiceEmails.settings.insertField', 'Insérer un champ')}</Button>
          </Menu.Target>
          <Menu.Dropdown>
            {templateFields(kind).map((name) => (
              <Menu.Item key={name} title={`{${name}}`} onClick={() => insert(`{${name}}`)}>
                {t(fieldNames[name].key, fieldNames[name].french)}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
        <Button variant="subtle" onClick={() => change(defaultEmailTemplates[kind])}>
          {t('invoiceEmails.settings.restoreDefault', 'Rétablir le texte d’origine')}
        </Button>
      </Group>
    </Form>
  );
}
