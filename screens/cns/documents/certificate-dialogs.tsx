/*
 * Handles certificates that have been sent to the CNS, in one of two dialogs. One settles whether
 * a transmission was received; the other revokes a certificate and can name another one in its
 * place. A revocation is built from the form on each render, goes through the authentication and
 * is then sent. If its outcome is uncertain, the user's answer is recorded with the same data, and
 * the dialog either closes or lets the user try again.
 */
import { Group, Radio, Stack, Text, Textarea } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { certificateKinds } from '#shared/cns/certificates.ts';
import { printedDay } from '#shared/dates.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { text } from '../../data/text.ts';
import type { CertificateDialogProps } from '../../documents/transmission-points.ts';
import { ChoiceField } from '../../ui/forms/choice-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog, DialogCloseButton } from '../../ui/pages/dialog.tsx';
import { useEcitSendMode, useSaasAuth } from '../econnector/use-saas-auth.tsx';
import { CnsTransmissionCheckModal, SendError } from './transmission-check-modal.tsx';
import { mayBeWithdrawn, WithdrawalQuestion } from './withdrawal-question.tsx';

export function CertificateDialog(props: CertificateDialogProps) {
  const { action, kind, row, onClose } = props;
  const request = useRequest();
  // The hooks of the revocation live in a component of their own, so this return skips none of
  // them; useRequest has to stay above it.
  if (action === 'revoke') return <RevokeCertificateModal {...props} />;
  const certificate = {
    certificateType: certificateKinds[kind].certificateType,
    id: row.id,
    patientId: row.patient_id,
  };
  return (
    <CnsTransmissionCheckModal
      isAccepted={row.cns_send_status === 'accepted'}
      settle={(received) => request('econnector-resolve-certificate-send', { ...certificate, received })}
      onClose={onClose}
    />
  );
}

/**
 * Held as key and French text because there is no t outside a component; the dialog translates
 * them when it renders. The keys are the certificate kinds.
 */
const titles = {
  certTravail: text('revokeWorkLeave.title', 'Annuler le certificat de travail'),
  certFamiliales: text('revokeCertificate.titleFamiliales', 'Annuler le certificat familial'),
  certMaternite: text('revokeCertificate.titleMaternite', 'Annuler le certificat de maternité'),
};

function RevokeCertificateModal({ kind, row, onClose }: CertificateDialogProps) {
  const { t } = useTranslation();
  const { executeSaasAuth, isPending, SaasAuthModals } = useSaasAuth();
  // A function, called on submitting, so the mode is the one in force when the certificate is
  // revoked and not when the dialog was opened.
  const isSaas = useEcitSendMode();
  const [isReplaced, setReplaced] = useState(false);
  const [motif, setMotif] = useState('');
  const [chosen, setChosen] = useState<string | null>(null);
  // The kind is part of the request's name, so only sent certificates of the same kind and patient
  // are offered as replacements. The list is requested on opening, before the user has asked for a
  // replacement.
  const sent = useAnswer(`get-sent-${recordKinds[kind].route}`, { patientId: row.patient_id });
  // A certificate can't replace itself. While there is no answer this is undefined and only
  // disables the field; an empty list also brings up the text that none is available.
  const others = sent.data?.filter(({ id }) => id !== row.id);
  // The field works with strings, so the id 7 is compared as "7". Going back to a plain revocation
  // keeps the choice but ignores it, and it is there again if the user returns to replacing.
  const replacement = isReplaced ? others?.find(({ id }) => String(id) === chosen) : undefined;
  const revoke = useAction('econnector-revoke-document', {
    done: t('revokeWorkLeave.success', 'Le certificat est annulé auprès de la CNS.'),
    onSuccess: onClose,
    // The dialog shows the failure itself, from revoke.error, which also decides whether to ask
    // about the withdrawal.
    onError() {},
  });
  const settle = useAction('settle-certificate-revocation', { onError() {} });
  // The type, 2 with a replacement and 1 without, and both ids of the replacement derive from the
  // same value, so they can't contradict each other. Revoking and settling both send this object.
  const revocation = {
    identifiantExterneDocumentAnnule: row.identifiant_externe_document ?? '',
    identifiantExterneDocumentRemplacant: replacement?.identifiant_externe_document,
    type: replacement ? 2 : 1,
    certificateId: row.id,
    certificateType: certificateKinds[kind].certificateType,
    replacedById: replacement?.id,
    motif,
  };
  // The mode has to be known first, as both the authentication and the request depend on it. The
  // request is made inside the callback, so it waits for the authentication.
  async function submit() {
    const saas = await isSaas();
    await executeSaasAuth(() => revoke.mutate({ ...revocation, saas }), saas);
  }
  // Covers the authentication and the request after it, so the form can't be submitted again
  // between the two.
  const isBusy = isPending || revoke.isPending;
  // The revocation's own failure goes first. A failure to load the other certificates matters only
  // while one of them is needed.
  const error = revoke.error ?? (isReplaced && sent.error);
  return (
    <Dialog title={t(titles[kind].key, titles[kind].french)} onClose={onClose}>
      <Form
        submit={
          isReplaced
            ? t('commonButtons.revokeAndReplace', 'Annuler et remplacer')
            : t('commonButtons.revoke', 'Annuler le certificat')
        }
        isFinal
        isComplete={!isReplaced || !!replacement}
        isBusy={isBusy}
        onSubmit={() => void submit()}
        beside={
          <DialogCloseButton variant="default" disabled={isBusy}>
            {t('ui.close', 'Fermer')}
          </DialogCloseButton>
        }
      >
        <Textarea
          required
          data-autofocus
          rows={3}
          label={t('revokeWorkLeave.motif', 'Motif')}
          placeholder={t('revokeWorkLeave.motifPlaceholder', "Entrez le motif d'annulation")}
          value={motif}
          onChange={(event) => setMotif(event.currentTarget.value)}
        />
        <Radio.Group
          label={t('revokeWorkLeave.revokeType', "Type d'annulation")}
          value={isReplaced ? 'replace' : 'revoke'}
          onChange={(type) => setReplaced(type === 'replace')}
        >
          <Group mt="xs">
            <Radio value="revoke" label={t('revokeWorkLeave.revokeOnly', 'Annuler seulement')} />
            <Radio value="replace" label={t('commonButtons.revokeAndReplace', 'Annuler et remplacer')} />
          </Group>
        </Radio.Group>
        {isReplaced && (
          <Stack gap="xs">
            <ChoiceField
              required
              label={t('revokeWorkLeave.replacementCertificate', 'Certificat de remplacement')}
              placeholder={t('revokeWorkLeave.selectReplacement', 'Sélectionner un certificat')}
              nothingFoundMessage={t('revokeWorkLeave.noCertificates', 'Aucun certificat trouvé')}
              disabled={!others?.length}
              data={(others ?? []).map((other) => ({ value: String(other.id), label: periodOf(other) }))}
              value={chosen}
              onChoose={setChosen}
            />
            {others?.length === 0 && (
              <Text size="sm" c="dimmed">
                {t(
                  'revokeWorkLeave.noAvailableCertificates',
                  'Aucun autre certificat envoyé disponible pour le remplacement',
                )}
              </Text>
            )}
          </Stack>
        )}
        {error && <SendError text={errorText(error)} />}
        {mayBeWithdrawn(revoke.error) && (
          <WithdrawalQuestion
            settle={async (isWithdrawn) => {
              // Awaited before anything else: if it can't be recorded, the dialog stays open with
              // the question.
              await settle.mutateAsync({ ...revocation, isWithdrawn });
              // The reset clears revoke.error, which removes both the message and the question.
              // The reason and the chosen replacement stay in the form for the next try.
              if (isWithdrawn) onClose();
              else revoke.reset();
            }}
          />
        )}
      </Form>
      {SaasAuthModals}
    </Dialog>
  );
}

/**
 * Labels a certificate by its days. The kinds have different columns, so these are found by how
 * their names begin and are used in the row's own order; empty ones are skipped.
 */
function periodOf(row: Record<string, unknown>): string {
  const days = Object.keys(row).filter(
    (column) => /^(start_date|end_date|estimated_due_date)/.test(column) && row[column],
  );
  // With a start and an end this gives two days joined by a dash, with one filled column a single
  // day, and with none the day of creation. The first 10 characters are the date part of an ISO
  // timestamp.
  return (days.length ? days : ['created_at'])
    .map((column) => printedDay(String(row[column]).slice(0, 10)))
    .join(' - ');
}
