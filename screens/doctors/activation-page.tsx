/*
 * Tells a doctor how to get the CNS services activated and what has to be sent for it. One answer
 * feeds both parts: the instructions, to be read or received by e-mail, and the list of documents
 * and numbers. The doctor's own codes come from a second request, which the page doesn't wait for.
 * Someone who arrives from adding a doctor also gets a button that ends that sequence.
 */
import { Alert, Anchor, Button, Group, List, Stack, Text, TextInput } from '@mantine/core';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation } from 'react-router';
import { printedProviderCode } from '#shared/doctors/provider-code.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { FormRow } from '../ui/forms/form-row.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';

type Activation = AnswerOf<'get-cns-activation'>;

/** Explains how to activate the CNS services, and what the doctor has to send. */
export function ActivationInfoPage() {
  const { t } = useTranslation();
  const activation = useAnswer('get-cns-activation', {});
  // The last step of adding a doctor.
  const finish = useLocation().state?.isNewDoctor === true && (
    <Button component={Link} to="/">
      {t('activation.finish', 'Terminer')}
    </Button>
  );
  // `finish` is false unless the navigation that led here carried `isNewDoctor`, and React then
  // draws nothing. Opening the page directly gives no such state, hence the `?.` above.
  return (
    <SettingsPage mainAction={finish}>
      <Answered by={activation}>
        {(known) => (
          <Stack gap="xl">
            {(known.presentation || known.canSendInstructions) && (
              <Section title={t('activation.how', 'Marche à suivre')}>
                <Instructions {...known} />
              </Section>
            )}
            <Section title={t('activation.documentsList', 'À envoyer')} wide>
              <ToSend {...known} />
            </Section>
          </Stack>
        )}
      </Answered>
    </SettingsPage>
  );
}

/**
 * The link and the form are independent, and either can be absent. The section around them is left
 * out when both are.
 */
function Instructions({ presentation, canSendInstructions }: Activation) {
  const { t } = useTranslation();
  const [email, setEmail] = useState('');
  const send = useAction('send-setup-instructions', {
    done: t('addDoctorStep2Page.instructionSent', 'La marche à suivre est envoyée.'),
    // The failure is shown at the field through `send.error`, so nothing more is done here.
    onError: () => {},
    // Emptied only on success; after a failure the address stays, ready to be corrected.
    onSuccess: () => setEmail(''),
  });
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // The address is sent without surrounding spaces, and a blank one sends nothing.
    if (email.trim()) send.mutate({ email: email.trim() });
  };
  return (
    <>
      {presentation && (
        <Anchor href={presentation} target="_blank">
          {t('addDoctorStep1Page.instruction', 'Voir la présentation')}
        </Anchor>
      )}
      {canSendInstructions && (
        <form onSubmit={submit}>
          <Group align="start" gap="md" wrap="nowrap">
            <TextInput
              flex={1}
              type="email"
              label={t('addDoctorStep2Page.emailLabel', 'La recevoir par e-mail')}
              value={email}
              onChange={(event) => {
                setEmail(event.currentTarget.value);
                // Clears the error of the last attempt at the first keystroke, as it no longer
                // concerns the address being typed.
                send.reset();
              }}
              error={send.error && errorText(send.error)}
            />
            <Button type="submit" mt="1.45rem" variant="default" loading={send.isPending}>
              {t('addDoctorStep2Page.send', 'Envoyer')}
            </Button>
          </Group>
        </form>
      )}
    </>
  );
}

/**
 * Lists what to send and to whom. If no support address is set, a warning takes its place, but the
 * documents and numbers are still listed so that they can be prepared.
 */
function ToSend(known: Activation) {
  const { t } = useTranslation();
  // Undefined until the answer arrives or if it fails, so each use below has to cope with a
  // missing doctor. The rows are drawn at once and fill in later.
  const { data: doctor } = useAnswer('get-doctor', {});
  // Each pair is an address and a name. A document without an address remains in the list as plain
  // text, since it has to be sent all the same.
  const documents = [
    [known.deliveryNote, t('activation.deliveryNote', 'Le bon de livraison, avec le code prestataire')],
    [known.trainingProof, t('activation.trainingProof', 'L’attestation de formation')],
  ];
  const afterFirst = t('activation.txIdHelp', 'Connu après la première facture de ce genre');
  // The third item replaces a value that is missing or empty. Without a `pidTransaction`, for
  // instance, that row reads "Connu après la première facture de ce genre" in dimmed text.
  const numbers: [name: string, value: string | null | undefined, help: string][] = [
    [t('activation.doctorCode', 'Code prestataire'), printedProviderCode(doctor?.code_prestataire ?? ''), ''],
    [
      t('doctorForm.eHealthId', 'Identifiant eSanté'),
      doctor?.health_id,
      t('activation.eHealthIdHelp', 'À noter dans la fiche du médecin'),
    ],
    [t('activation.txIdPid', 'Numéro d’une facture PID'), known.pidTransaction, afterFirst],
    [t('activation.txIdClassic', 'Numéro d’une facture classique'), known.classicTransaction, afterFirst],
  ];
  return (
    <>
      {known.supportEmail ? (
        <Text>
          {t('activation.sendDocuments', 'Par e-mail à')}{' '}
          <Anchor href={`mailto:${known.supportEmail}`}>{known.supportEmail}</Anchor>
        </Text>
      ) : (
        <Alert color="yellow">
          {t(
            'activation.noRecipient',
            'L’adresse de l’assistance n’est pas réglée sur cette installation. Demandez à votre fournisseur de Vuzo où envoyer ces documents.',
          )}
        </Alert>
      )}
      <List>
        {documents.map(([address, name]) => (
          <List.Item key={name}>
            {address ? (
              <Anchor href={address} target="_blank">
                {name}
              </Anchor>
            ) : (
              name
            )}
          </List.Item>
        ))}
      </List>
      <Stack gap="xs">
        {numbers.map(([name, value, help]) => (
          <FormRow key={name} spans={[4, 8]}>
            <Text c="dimmed">{name}</Text>
            {value ? <Text>{value}</Text> : <Text c="dimmed">{help}</Text>}
          </FormRow>
        ))}
      </Stack>
    </>
  );
}
