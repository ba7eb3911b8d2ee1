/*
 * Lists those who pay classic invoices, in two groups told apart by `is_cns`. The practice's own
 * payers can be renamed and added; those of the CNS keep their short name, and only their address
 * can be edited. `OtherPayers` holds the whole list and lends its `isTaken` to the rows and to the
 * form, so a name is compared with both groups wherever it is typed. A row saves each field by
 * itself, whereas the form sends a new payer in one go.
 */
import { Stack, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { OtherPayer } from '#shared/billing/payments.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';

/**
 * Limits the new name and the edited one alike, so that a name which could be added also fits its
 * row. Spaces count towards it.
 */
const LONGEST_NAME = 10;

/** Who pays classic invoices in the patient's place, and where their invoices go. */
export function OtherPayersPage() {
  // Both groups come from this one answer, so they are loaded and shown together.
  const payers = useAnswer('get-other-payers', {});
  return (
    <SettingsPage>
      <Answered by={payers}>{(all) => <OtherPayers payers={all} />}</Answered>
    </SettingsPage>
  );
}

function OtherPayers({ payers }: { payers: readonly OtherPayer[] }) {
  const { t } = useTranslation();
  // Ignores case: with « Commune » in the list, « COMMUNE » is taken. `but` leaves out the payer
  // being renamed, which would otherwise clash with its own name. It is compared by identity, so
  // it must be an element of this same `payers`, not a copy.
  const isTaken = (name: string, but?: OtherPayer) =>
    payers.some((payer) => payer !== but && payer.short_name.toLowerCase() === name.toLowerCase());
  // Split only for display; `isTaken` looks through both groups, so a payer of the practice can't
  // take a short name of the CNS.
  const own = payers.filter(({ is_cns }) => !is_cns);
  return (
    <Stack gap="xl">
      <Section title={t('diversPage.others', 'Payeurs du cabinet')}>
        {own.map((payer) => (
          <PayerRow key={payer.id} payer={payer} isTaken={isTaken} />
        ))}
        <NewPayer isTaken={isTaken} />
      </Section>
      <Section title={t('diversPage.cns', 'Payeurs de la CNS')}>
        {payers
          .filter(({ is_cns }) => is_cns)
          .map((payer) => (
            <PayerRow key={payer.id} payer={payer} isTaken={isTaken} />
          ))}
      </Section>
    </Stack>
  );
}

interface Names {
  isTaken(name: string, but?: OtherPayer): boolean;
}

function PayerRow({ payer, isTaken }: Names & { payer: OtherPayer }) {
  const { t } = useTranslation();
  const save = useAction('update-payer', { done: t('diversPage.payerUpdated', 'Payeur enregistré.') });
  // Sends the id and the one field that was edited: `{ id, address }` after a new address, without
  // the name. A save of one field thus can't carry an outdated value of the other.
  const keep = (card: { short_name?: string; address?: string }) => save.mutate({ id: payer.id, ...card });
  return (
    <FormRow spans={[4, 8]}>
      {payer.is_cns ? (
        <TextInput
          aria-label={t('diversPage.shortName', 'Nom court')}
          value={payer.short_name}
          readOnly
          variant="unstyled"
        />
      ) : (
        <AutosaveInput
          aria-label={t('diversPage.shortName', 'Nom court')}
          maxLength={LONGEST_NAME}
          value={payer.short_name}
          isNeeded
          errorOf={(name) => isTaken(name, payer) && t('diversPage.shortNameExists', 'Ce nom est déjà pris.')}
          onSave={(short_name) => keep({ short_name })}
        />
      )}
      <AutosaveInput
        isLong
        aria-label={t('diversPage.addressOf', 'Adresse, {{name}}', { name: payer.short_name })}
        value={payer.address ?? ''}
        onSave={(address) => keep({ address })}
      />
    </FormRow>
  );
}

/**
 * Serves as the first state and as the cleared one. Sharing the object works because each edit
 * spreads the card into a new one and leaves this one unchanged.
 */
const blank = { short_name: '', address: '' };

function NewPayer({ isTaken }: Names) {
  const { t } = useTranslation();
  const [card, setCard] = useState(blank);
  const add = useAction('create-payer', {
    done: t('diversPage.payerAdded', 'Payeur ajouté.'),
    // Only a success empties the form. After a failure the name and the address stay, to be sent
    // again.
    onSuccess: () => setCard(blank),
  });
  // Trimmed for the comparison, as `isTaken` doesn't do it: « Commune » followed by a space would
  // otherwise pass for a new name.
  const name = card.short_name.trim();
  // Not checked while the payer is being added. The list may already contain it before the form is
  // emptied, and the form would then report its own name as taken. `mutateAsync` below hands
  // `Form` the promise of the request, which `mutate` wouldn't return.
  const taken = !add.isPending && isTaken(name);
  return (
    <Form submit={t('diversPage.add', 'Ajouter')} onSubmit={() => add.mutateAsync(card)} isComplete={!taken}>
      <FormRow spans={[4, 8]}>
        <TextInput
          required
          label={t('diversPage.addNew', 'Nouveau payeur')}
          placeholder={t('diversPage.shortNamePlaceholder', 'Nom court')}
          maxLength={LONGEST_NAME}
          value={card.short_name}
          error={taken && t('diversPage.shortNameExists', 'Ce nom est déjà pris.')}
          onChange={(event) => setCard({ ...card, short_name: event.currentTarget.value })}
        />
        <Textarea
          label={t('diversPage.address', 'Adresse')}
          placeholder={t('diversPage.addressPlaceholder', 'Comme elle doit figurer sur la facture')}
          autosize
          minRows={2}
          maxRows={4}
          spellCheck={false}
          value={card.address}
          onChange={(event) => setCard({ ...card, address: event.currentTarget.value })}
        />
      </FormRow>
    </Form>
  );
}
