import { useTranslation } from 'react-i18next';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { EconnectorSaasP12Form } from './certificates-form.tsx';

/** Asks for the certificates where they turn out to be missing. */
export function CertificatesDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  return (
    <Dialog size="form" title={t('econnectorSaasP12Modal.title', 'Nouveaux certificats')} onClose={onClose}>
      <EconnectorSaasP12Form onCancel={onClose} onSaved={onClose} />
    </Dialog>
  );
}
