import { Button } from '@mantine/core';
import { IconSend } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { certificateKinds } from '#shared/cns/certificates.ts';
import { canUpdate } from '#shared/documents/pages/row-of.ts';
import { isUnanswered, Refusal } from '../../data/bridge.ts';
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
  const [requestId] = useState(() => crypto.randomUUID());
  const [sentId, setSentId] = useState<number>();
  const [isChecking, setChecking] = useState(false);
  const { get } = operationNames(kind);
  const send = useMutation({
    async mutationFn(saas: boolean) {
      const common = { identifiantExterneDocument: requestId, saas };
      const payload = written?.body;
      const id = sentId ?? props.id;
      if (written && !id)
        return request(sends[kind].added, { ...common, patientId: written.patientId, payload });
      const patientId = written?.patientId ?? (await request(get, { id: id! }))?.patient_id;
      if (!patientId) throw new ExplainedError(t('documentEdit.notFound', 'Ce document n’existe plus.'));
      return request(sends[kind].stored, { ...common, certificateEdit: { id: id!, patientId, payload } });
    },
    onSuccess({ warningNoMatricule, savedCertificate }) {
      setSentId(savedCertificate.lastInsertRowId);
      if (warningNoMatricule)
        notifyWarning(
          t(
            'certificateFamiliales.warningNoMatricule',
            'Une personne de ce certificat n’a pas de matricule : remettez-lui aussi les volets imprimés.',
          ),
        );
    },
    // The CNS may have it, so it is stored and waits for a check.
    onError: (error) =>
      error instanceof Refusal && error.detail.certificateId && setSentId(Number(error.detail.certificateId)),
  });
  // The back end goes on sending when the connection is lost, and has stored the certificate.
  const { certificateType } = certificateKinds[kind];
  const isLost = isUnanswered(send.error);
  const found = useAnswer(
    'find-certificate-of-send',
    { certificateType, requestId },
    { enabled: isLost, staleTime: 0, gcTime: 0, refetchInterval: ({ state }) => !!state.error && ASK_AGAIN },
  );
  const lostId = isLost ? found.data?.id : null;
  const id = sentId ?? props.id ?? lostId;
  const stored = useAnswer(get, { id: id ?? 0 }, { enabled: !!id }).data;
  const transmission = stored ?? row;
  // Until it is known whether the certificate is stored, a print would store it again.
  const isUnknown = isLost && !lostId && (found.isFetching || isUnanswered(found.error));
  // Until the CNS has answered, the certificate may be removed again: what is typed must stay.
  const isSending = send.isPending || isUnknown || (isLost && !!found.data?.isRunning);

  const start = async () => {
    const saas = await isSaas();
    await executeSaasAuth(() => send.mutate(saas), saas);
  };

  const button = useRefocus(send.isPending);
  const isFrozen = send.isSuccess || !!lostId || !canUpdate(transmission);
  const documentId =
    send.data?.identifiantExterneDocument ??
    (transmission.sent_at && transmission.identifiant_externe_document);
  useEffect(() => setLocked(isSending), [isSending, setLocked]);
  useEffect(() => setFrozen(isFrozen), [isFrozen, setFrozen]);
  useEffect(() => {
    const certificate = { kind, row, context, choices, fileName };
    replacePaper(documentId ? certificateOriginals(documentId, certificate, doctor) : undefined);
  }, [documentId, kind, row, context, choices, fileName, doctor, replacePaper]);

  if (transmission.revoked_at) return null;
  if ((transmission.sent_at || send.isSuccess) && !isSending)
    return <SentToCns movesFocus={send.isSuccess} />;
  const isOpen = !!stored?.cns_send_status && !isSending;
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
