import { Button, Group, Text as Line, Select, Stack, Switch } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { usualTransferRequest } from '#shared/documents/invoice-texts.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { ReferenceLists } from '../reference/reference-lists.tsx';
import { AutosaveInput } from '../ui/autosave-input.tsx';
import { SettingsPage } from '../ui/layouts.tsx';
import { Section } from '../ui/section.tsx';
import { Answered } from '../ui/states.tsx';
import { shownCount } from './history/amounts.ts';
import { LetterheadField } from './letterhead-field.tsx';
import { NomenclatureModal } from './nomenclature-modal.tsx';
import { PrintedAccountField } from './payers/printed-account-field.tsx';

type Settings = AnswerOf<'get-billing-settings'>;
type Doctor = NonNullable<AnswerOf<'get-doctor'>>;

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

function InvoiceSettings({ choices, doctor }: { choices: Settings; doctor: Doctor }) {
  const { t } = useTranslation();
  const change = useAction('change-billing-settings');
  return (
    <Stack gap="xl">
      <Section title={t('settingsInvoice.transfer', 'Demande de paiement')}>
        <AutosaveInput
          label={t('settingsInvoice.bankDetailsAlertLabel', 'Phrase au-dessus du compte')}
          placeholder={usualTransferRequest}
          isLong
          value={choices.bankDetailsAlert ?? ''}
          onSave={(bankDetailsAlert) => change.mutate({ bankDetailsAlert })}
        />
        <PrintedAccountField />
      </Section>
      <Section title={t('settingsInvoice.letterhead', 'En-tête')}>
        <LetterheadField stored={doctor.details} />
      </Section>
      <Section title={t('headers.classicPrint', 'Mémoire')}>
        <Select
          label={t('systemPage.invoiceFormat', 'Numéro des factures')}
          allowDeselect={false}
          data={Object.entries(numberFormats).map(([value, { key, french }]) => ({
            value,
            label: t(key, french),
            // The letters are made from the doctor's number on the eHealth platform.
            disabled: value === 'encrypted-number' && !doctor.health_id,
          }))}
          value={choices.invoiceNumberFormat}
          onChange={(format) =>
            format && change.mutate({ invoiceNumberFormat: format as Settings['invoiceNumberFormat'] })
          }
        />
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

/** Shows which list of acts is in use, and since when. */
function NomenclatureInUse() {
  const { t } = useTranslation();
  const list = useAnswer('get-nomenclature', {});
  const [isLoading, setLoading] = useState(false);
  return (
    <Answered by={list}>
      {({ sample, version, validFrom, acts, loadedAt }) => (
        <Group justify="space-between">
          <div>
            <Line fw={500}>
              {sample
                ? t('invoiceStep1.sample', 'Les actes et leurs prix sont des exemples.')
                : t('nomenclature.inUse', 'Liste {{version}}, valable depuis le {{day}}', {
                    version,
                    day: printedDay(validFrom),
                  })}
            </Line>
            <Line c="dimmed">
              {loadedAt
                ? t('nomenclature.loadedAt', '{{acts}} actes, chargés le {{day}}', {
                    acts: shownCount(acts),
                    day: printedDay(loadedAt),
                  })
                : t('nomenclature.shipped', '{{acts}} actes, livrés avec le programme', {
                    acts: shownCount(acts),
                  })}
            </Line>
          </div>
          <Button variant="default" onClick={() => setLoading(true)}>
            {t('invoiceStep1.loadOfficial', 'Charger la liste officielle')}
          </Button>
          <NomenclatureModal opened={isLoading} onClose={() => setLoading(false)} />
        </Group>
      )}
    </Answered>
  );
}
