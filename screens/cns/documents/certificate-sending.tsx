/*
 * Lets the user transmit a certificate to the CNS, follows the send until its outcome is known,
 * and swaps the printed paper for the CNS's pages. A click keeps a send id and runs the mutation;
 * when an id is kept but this component has no result for it, a lookup by that id tells whether
 * the certificate was stored. Both paths lead to the id of the stored row, which decides between
 * the send button, the check button, the sent notice and nothing. Effects pass the locked and
 * frozen states and the replacement paper to the parent.
 */
import { Button } from '@mantine/core';
import { IconSend } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { certificateKinds } from '#shared/cns/certificates.ts';
import { canUpdate } from '#shared/documents/pages/row-of.ts';
import { isUnanswered } from '../../data/bridge.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useAnswer, useRequest, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { operationNames } from '../../documents/operation-names.ts';
import type { CertificateSendingProps } from '../../documents/transmission-points.ts';
import { useEcitSendMode, useSaasAuth } from '../econnector/use-saas-auth.tsx';
import { CertificateDialog } from './certificate-dialogs.tsx';
import { certificateOriginals } from './originals.ts';
import { useRefocus } from './refocus.ts';
import { SentToCns } from './sent-to-cns.tsx';
import { SendError } from './transmission-check-modal.tsx';

/**
 * A certificate without an id goes through `added`, with its patient and whole payload; one that
 * has an id goes through `stored`, with a certificateEdit that names the row.
 */
const sends = {
  certTravail: { added: 'econnector-send-dmcmal', stored: 'econnector-send-edited-dmcmal' },
  certFamiliales: { added: 'econnector-send-dmcrf', stored: 'econnector-send-edited-dmcrf' },
  certMaternite: { added: 'econnector-send-dmcmat', stored: 'econnector-send-edited-dmcmat' },
} as const;

/** In milliseconds. */
const ASK_AGAIN = 3_000;

/** Sends a certificate to the CNS, which stores what is typed. Once accepted, the CNS's own pages are shown and printed. */
export function CertificateSending(props: CertificateSendingProps) {
  const { kind, row, context, choices, fileName, written, replacePaper, setLocked, setFrozen } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const doctor = use(WindowDoctor);
  const { executeSaasAuth, isPending, SaasAuthModals } = useSaasAuth();
  const isSaas = useEcitSendMode();
  const [ownSendId, keepOwnSendId] = useState<string>();
  // With `written`, the send id is kept by the parent's object and can outlast this component;
  // without it, the id is local state and goes when the component unmounts.
  const sendId = written ? written.sendId : ownSendId;
  const keepSendId = (sendId: string | undefined) =>
    written ? written.keep({ sendId }) : keepOwnSendId(sendId);
  const [isChecking, setChecking] = useState(false);
  const { get } = operationNames(kind);
  const send = useMutation({
    // The send id comes in as a variable because `start` has only just set the state, which this
    // closure wouldn't see before the next render.
    async mutationFn({ saas, sendId }: { saas: boolean; sendId: string }) {
      const common = { identifiantExterneDocument: sendId, saas };
      const { added, stored } = sends[kind];
      const { id } = props;
      if (!written) {
        const patientId = (await request(get, { id: id! }))?.patient_id;
        // A missing row, or one without a patient, falls through to the not-found error at the
        // end.
        if (patientId)
          return request(stored, { ...common, base: row, certificateEdit: { id: id!, patientId } });
      } else {
        const { patientId, body, sendEdit } = written;
        if (!id) return request(added, { ...common, patientId, payload: body });
        // An empty result from `sendEdit` also ends in the not-found error.
        const sent = await sendEdit(id, ({ body: payload, base }) =>
          request(stored, { ...common, base, certificateEdit: { id, patientId, payload } }),
        );
        if (sent) return sent;
      }
      throw new ExplainedError(t('documentEdit.notFound', 'Ce document n’existe plus.'));
    },
    onSuccess({ warningNoMatricule, savedCertificate }) {
      if (!props.id) written?.keep({ storedId: savedCertificate.lastInsertRowId });
      if (warningNoMatricule)
        notifyWarning(
          t(
            'certificateFamiliales.warningNoMatricule',
            'Une personne de ce certificat n’a pas de matricule : remettez-lui aussi les volets imprimés.',
          ),
        );
    },
  });
  // The back end goes on sending when the connection or this page is gone, and has stored the certificate.
  const { certificateType } = certificateKinds[kind];
  // True when the send failed here or was begun before this component mounted. While the mutation
  // runs, or once it has succeeded, its own result is enough.
  const isAsked = !!sendId && !send.isPending && !send.isSuccess;
  // With no stale time, a retry that fails under the same id asks again. The 3-second repeat runs
  // only while the last lookup ended in an error.
  const found = useAnswer(
    'find-certificate-of-send',
    { certificateType, requestId: sendId ?? '' },
    { enabled: isAsked, staleTime: 0, gcTime: 0, refetchInterval: ({ state }) => !!state.error && ASK_AGAIN },
  );
  const foundId = isAsked ? found.data?.id : undefined;
  // A settled empty answer drops the send id, so the next click makes a new one. An answer still
  // being fetched again is skipped, as it may date from before the last attempt.
  useEffect(() => {
    if (!isAsked || !found.isSuccess || found.isFetching) return;
    if (!found.data) keepSendId(undefined);
    else if (!props.id) written?.keep({ storedId: found.data.id });
  }, [isAsked, found.isSuccess, found.isFetching, found.data]);
  const id = props.id ?? send.data?.savedCertificate.lastInsertRowId ?? foundId;
  const stored = useAnswer(get, { id: id ?? 0 }, { enabled: !!id }).data;
  const transmission = stored ?? row;
  // Until it is known whether the certificate is stored, a print would store it again.
  const isUnknown = isAsked && !foundId && (found.isFetching || isUnanswered(found.error));
  // Until the CNS has answered, the certificate may be removed again: what is typed must stay.
  const isSending = send.isPending || isUnknown || (isAsked && !!found.data?.isRunning);

  // The id is kept before the request leaves, so a lost answer can still be looked up. A retry
  // reuses a kept id instead of making another.
  const start = async () => {
    const saas = await isSaas();
    await executeSaasAuth(() => {
      const id = sendId ?? crypto.randomUUID();
      keepSendId(id);
      send.mutate({ saas, sendId: id });
    }, saas);
  };

  const button = useRefocus(isSending);
  const isFrozen = send.isSuccess || !canUpdate(transmission);
  // The mutation's answer can be there before the stored row is. A row's own document id counts
  // only together with `sent_at`, so an unsent certificate keeps our paper.
  const documentId =
    send.data?.identifiantExterneDocument ??
    (transmission.sent_at && transmission.identifiant_externe_document);
  useEffect(() => setLocked(isSending), [isSending, setLocked]);
  useEffect(() => setFrozen(isFrozen), [isFrozen, setFrozen]);
  useEffect(() => {
    const certificate = { kind, row, context, choices, fileName };
    replacePaper(documentId ? certificateOriginals(documentId, certificate, doctor) : undefined);
  }, [documentId, kind, row, context, choices, fileName, doctor, replacePaper]);

  // Tested before the sent notice, so a revoked certificate that still has its `sent_at` shows
  // nothing. These returns stand below the hooks, which React must call in the same order on each
  // render.
  if (transmission.revoked_at) return null;
  if ((transmission.sent_at || send.isSuccess) && !isSending) return <SentToCns movesFocus={!!sendId} />;
  // Sent certificates have returned above, so a status here belongs to an unsettled transmission,
  // and the button offers a check instead of a second send.
  const isOpen = !!stored?.cns_send_status && !isSending;
  // The reset removes the failed send's error text from under the button.
  const check = () => {
    send.reset();
    setChecking(true);
  };
  return (
    <>
      <Button
        ref={button}
        variant="default"
        leftSection={<IconSend size={16} />}
        loading={isSending}
        disabled={props.isDisabled}
        aria-busy={isPending}
        onClick={isOpen ? check : start}
      >
        {isOpen
          ? t('historyRowMenu.checkCnsTransmission', 'Vérifier la transmission CNS')
          : t('invoiceClassicStep3.sendToEconnector', 'Envoyer à la CNS')}
      </Button>
      {send.error && <SendError text={errorText(send.error)} />}
      {SaasAuthModals}
      {isChecking && stored && (
        <CertificateDialog action="check" kind={kind} row={stored} onClose={() => setChecking(false)} />
      )}
    </>
  );
}
