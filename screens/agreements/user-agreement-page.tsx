/*
 * Shows the agreement that was accepted, choosing between the stored PDF proof and the HTML text
 * once the answer has arrived.
 */
import { useTranslation } from 'react-i18next';
import { fileUrl, useAnswer } from '../data/operations.ts';
import { DocumentPreview } from '../files/preview/document-preview.tsx';
import { useInstallation } from '../shell/context.ts';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import classes from './reader.module.css';
import { AgreementReader } from './reader.tsx';

/** The proof of the accepted user agreement, or its text where no proof was made. */
export function UserAgreementPage() {
  const { t } = useTranslation();
  const { isFull, doctor } = useInstallation();
  // The same input serves the query and the proof's file address, so both concern the same type of
  // agreement. Changing it in one place only could show the proof of another type.
  const input = { type: isFull ? 'full' : 'zuv' };
  const accepted = useAnswer('get-accepted-agreement', input);
  const empty = <Empty>{t('agreements.none', 'Aucun accord n’a encore été signé pour ce médecin.')}</Empty>;
  // The preview is keyed by the agreement's id, so React mounts a new one when the id changes.
  return (
    <WorkspacePage>
      <Answered by={accepted} empty={empty}>
        {({ id, text, pdf_data }) => (
          <div className={classes.body} data-fills-page>
            {pdf_data ? (
              <DocumentPreview
                key={id}
                name={t('agreements.title', 'Accord utilisateur')}
                type="pdf"
                bytes={fileUrl('read-agreement-proof', input, doctor ?? undefined)}
              />
            ) : (
              <AgreementReader html={text} />
            )}
          </div>
        )}
      </Answered>
    </WorkspacePage>
  );
}
