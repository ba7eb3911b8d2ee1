/*
 * Lays out the settings for memoires and saves each of them as soon as it is changed; there is no
 * common save button. The page loads the billing settings and the doctor's card, and the form is
 * given both. Switches and selects send a single field through one shared action, while longer
 * texts each name their own operation. The one choice that may have to wait is numbering in
 * letters, which first needs the doctor's eHealth number.
 */
import { Select, Stack, Switch, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { defaultReminderLetterText } from '#shared/billing/invoices/reminders.ts';
import { usualTransferRequest } from '#shared/documents/invoice-texts.ts';
import { joined, practiceLines } from '#shared/documents/people.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { EHealthIdForm } from '../doctors/health-id-form.tsx';
import { ReferenceLists } from '../reference/reference-lists.tsx';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { fastInvoiceTypes, useFastInvoiceTypes } from './entry/payment/fast-invoice-types.ts';
import { NomenclatureInUse } from './nomenclature-in-use.tsx';
import { TextSetting } from './text-setting.tsx';

/**
 * Taken from the answer of the operation, so a field that changes there shows up here as a type
 * error.
 */
type Settings = AnswerOf<'get-billing-settings'>;
/**
 * The answer may be null; the form is written for a doctor who exists.
 */
type Doctor = NonNullable<AnswerOf<'get-doctor'>>;

/**
 * Each label carries an example of its format: in 202600012 the year 2026 is followed by 00012,
 * the twelfth invoice of that year. The order of the keys is that of the options, and a format
 * without a label doesn't compile.
 */
const numberFormats: Record<Settings['invoiceNumberFormat'], Text> = {
  number: text('settingsInvoice.number', 'À la suite : 1234'),
  'year-number': text('settingsInvoice.yearNumber', 'À la suite, chaque année : 202600012'),
  'matricule-date': text('settingsInvoice.matriculeDate', 'Matricule et date : 1985031512345-261226'),
  'encrypted-number': text(
    'settingsInvoice.encryptedNumber',
    'En lettres, sans révéler le nombre de factures : KWPLOD',
  ),
};

/** The content and numbering of memoires. Every change is saved at once. */
export function InvoiceSettingsPage() {
  // Both questions are asked at once, although their answers are unwrapped one inside the other;
  // asking for the card only in the inner part would make the second wait for the first.
  const settings = useAnswer('get-billing-settings', {});
  const card = useAnswer('get-doctor', {});
  return (
    <SettingsPage>
      <Answered by={settings}>
        {(choices) => (
          <Answered by={card}>{(doctor) => <InvoiceSettings choices={choices} doctor={doctor} />}</Answered>
        )}
      </Answered>
    </SettingsPage>
  );
}

/**
 * Shows the stored values straight from its props and keeps no draft of them, apart from the
 * format that is waiting for an eHealth number.
 */
function InvoiceSettings({ choices, doctor }: { choices: Settings; doctor: Doctor }) {
  const { t } = useTranslation();
  // Takes only the fields that change, so each control sends its own and can't write back an old
  // value of another.
  const change = useAction('change-billing-settings');
  const setAddress = useAction('set-address');
  // True while letters are chosen but can't be saved yet. The select then shows that choice
  // instead of the stored format, and the form for the number appears below it.
  const [lacksHealthId, setLacksHealthId] = useState(false);
  // Saves the format, or asks for what it lacks. With 'number' stored and no eHealth number,
  // choosing letters saves nothing and opens the form; choosing 'year-number' after that closes
  // the form and is saved at once.
  const chooseFormat = (invoiceNumberFormat: Settings['invoiceNumberFormat']) => {
    // The letters are made from the doctor's number on the eHealth platform.
    const lacks = invoiceNumberFormat === 'encrypted-number' && !doctor.health_id;
    // Set on every choice, not just for letters, so that picking another format also gives up the
    // one that was waiting.
    setLacksHealthId(lacks);
    if (!lacks) change.mutate({ invoiceNumberFormat });
  };
  // Given the stored type, returns the types on offer and the one to show as chosen, so the select
  // relies on these and not on the stored value.
  const fastInvoice = useFastInvoiceTypes(choices.fastInvoiceType);
  // The address is saved with mutateAsync because its field needs to know the outcome: success
  // becomes true and failure false, so the promise doesn't reject. It also sends the value that
  // the field held before, as the base of the change. The lines of the practice are only its
  // placeholder, so leaving it empty stores none of them. The field with the eHealth number is
  // read-only and appears once letters are the stored format, not while they are waiting.
  return (
    <Stack gap="xl">
      <Section title={t('settingsInvoice.transfer', 'Demande de paiement')}>
        <TextSetting
          label={t('settingsInvoice.bankDetailsAlertLabel', 'Phrase au-dessus du compte')}
          rows={2}
          stored={choices.bankDetailsAlert}
          usual={usualTransferRequest}
          operation="set-bank-details-alert"
        />
        <TextSetting
          label={t('settingsInvoice.bankDetailsLabel', 'Banque et IBAN')}
          rows={3}
          stored={doctor.bank_details}
          operation="set-bank-details"
        />
        <Switch
          label={t(
            'settingsInvoice.showBankDetailsInPidLabel',
            'Imprimer le compte aussi sur les paiements directs',
          )}
          checked={choices.showBankDetailsInPid}
          onChange={(event) => change.mutate({ showBankDetailsInPid: event.currentTarget.checked })}
        />
      </Section>
      <Section title={t('settingsInvoice.letterhead', 'En-tête')}>
        <TextSetting
          label={t('settingsInvoice.detailsLabel', 'Sous votre nom, sur les lettres et les factures')}
          description={t(
            'settingsInvoice.detailsHint',
            'Ce texte remplace la spécialité, l’adresse et le téléphone.',
          )}
          rows={5}
          stored={doctor.details}
          operation="set-details"
        />
        <AutosaveInput
          label={t('settingsInvoice.address', 'Adresse en une ligne, sur les rappels et les listes')}
          placeholder={joined(', ', ...practiceLines(doctor))}
          value={doctor.address ?? ''}
          onSave={(value, was) =>
            setAddress.mutateAsync({ value, base: { value: was } }).then(
              () => true,
              () => false,
            )
          }
        />
      </Section>
      <Section title={t('topToolbar.rappel1', '1er rappel')}>
        <TextSetting
          label={t('settingsInvoice.rappel1TextLabel', 'Texte de la lettre')}
          description={t('settingsInvoice.rappel1TextHint', '{currentDate} devient la date de l’impression.')}
          rows={12}
          stored={choices.rappel1Text}
          usual={defaultReminderLetterText}
          operation="set-rappel1-text"
        />
      </Section>
      <Section title={t('headers.classicPrint', 'Mémoire')}>
        <Select
          label={t('systemPage.invoiceFormat', 'Numéro des factures')}
          allowDeselect={false}
          data={Object.entries(numberFormats).map(([value, { key, french }]) => ({
            value,
            label: t(key, french),
          }))}
          value={lacksHealthId ? 'encrypted-number' : choices.invoiceNumberFormat}
          onChange={(format) => chooseFormat(format as Settings['invoiceNumberFormat'])}
        />
        {lacksHealthId && (
          <EHealthIdForm
            reason={t(
              'invoiceCodeModal.noHealthId',
              'Les numéros en lettres demandent l’identifiant eSanté du médecin.',
            )}
            submit={t('ui.save', 'Enregistrer')}
            onSaved={() => {
              // Closes the form and lets the select show the stored format again, which is still
              // the earlier one until the change below has been saved and the settings are read
              // anew.
              setLacksHealthId(false);
              // Saves directly instead of calling chooseFormat: the doctor in this render may
              // still be the one without a number, and chooseFormat would then open the form once
              // more instead of saving.
              change.mutate({ invoiceNumberFormat: 'encrypted-number' });
            }}
          />
        )}
        {choices.invoiceNumberFormat === 'encrypted-number' && (
          <TextInput
            readOnly
            label={t('doctorForm.eHealthId', 'Identifiant eSanté')}
            value={doctor.health_id}
          />
        )}
        <Switch
          label={t('settingsInvoice.invoiceWithoutDescriptionLabel', 'Imprimer les actes sans leur libellé')}
          checked={choices.withoutDescriptions}
          onChange={(event) => change.mutate({ withoutDescriptions: event.currentTarget.checked })}
        />
      </Section>
      <Section title={t('settingsInvoice.prices', 'Actes et tarifs')}>
        <NomenclatureInUse />
      </Section>
      <ReferenceLists />
      <Section title={t('settingsInvoice.entry', 'Saisie')}>
        <Select
          label={t('settingsInvoice.fastInvoiceType', 'Un clic sur des actes, au pied de la fiche')}
          allowDeselect={false}
          data={fastInvoice.offered.map((value) => ({
            value,
            label: t(fastInvoiceTypes[value].name.key, fastInvoiceTypes[value].name.french),
          }))}
          value={fastInvoice.type}
          onChange={(fastInvoiceType) => change.mutate({ fastInvoiceType })}
        />
        <Switch
          label={t('settingsInvoice.showCodeList', 'Proposer les actes pendant la saisie du code')}
          checked={choices.showCodeList}
          onChange={(event) => change.mutate({ showCodeList: event.currentTarget.checked })}
        />
        <Switch
          label={t('settingsInvoice.paymentInModal', 'Encaisser dans une fenêtre, sans quitter la page')}
          checked={choices.paymentInModal}
          onChange={(event) => change.mutate({ paymentInModal: event.currentTarget.checked })}
        />
        <Switch
          label={t(
            'settingsInvoice.hidePrintButton',
            'Toujours marquer un paiement direct imprimé comme payé par la CNS',
          )}
          checked={choices.hidePrintButton}
          onChange={(event) => change.mutate({ hidePrintButton: event.currentTarget.checked })}
        />
      </Section>
    </Stack>
  );
}
