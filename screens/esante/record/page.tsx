/*
 * Holds the state of one patient's shared record and passes it down to the panels and dialogs.
 * Once the setup check says yes, choosing a patient clears what the former one left behind and
 * starts a document search; a new filter or a sent document searches again. Each search leaves a
 * mark in a ref, and an answer counts only while its mark is still the current one. The document
 * being read and the open dialog hang on the chosen patient, so nothing of them is drawn without
 * one.
 */
import { Button } from '@mantine/core';
import { IconFilePlus, IconPencilPlus } from '@tabler/icons-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAnswer, useRequest } from '../../data/operations.ts';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useCardTask } from '../card/use-card.tsx';
import { ComposerDialog } from './composer-dialog.tsx';
import { DocumentView } from './document-view.tsx';
import { DocumentsPanel, type ListedDocument } from './documents-panel.tsx';
import { noFilters, searchOf } from './filters.ts';
import classes from './page.module.css';
import { isIdentified, PatientPanel } from './patient-panel.tsx';
import { UploadDialog } from './upload-dialog.tsx';

export type SharedPatient = AnswerOf<'find-shared-patients'>[0];

/** The national shared record of one patient: who he is, his documents, and the one being read. */
export function DspToolPage() {
  const { t } = useTranslation();
  const isSetUp = useAnswer('is-shared-record-set-up', {});
  return (
    <Answered by={isSetUp}>
      {(isReady) =>
        isReady ? (
          <SharedRecord />
        ) : (
          <WorkspacePage>
            <Empty>
              {t('dsp.notSetUp', 'Le dossier de soins partagé n’est pas configuré sur cet ordinateur.')}
            </Empty>
          </WorkspacePage>
        )
      }
    </Answered>
  );
}

function SharedRecord() {
  const { t } = useTranslation();
  const request = useRequest();
  const [patient, setPatient] = useState<SharedPatient | null>(null);
  // The mark of the latest search. It is a ref because a running `list` must see the present value
  // after its await, where state would give it the value of the render it started in.
  const awaited = useRef<object | null>(null);
  const [filters, setFilters] = useState(noFilters);
  // Null until a search has answered for this patient. A change of filters leaves the old list in
  // place until the new answer comes.
  const [documents, setDocuments] = useState<ListedDocument[] | null>(null);
  const [read, setRead] = useState<ListedDocument | null>(null);
  // One value stands for all dialogs, so two can't be open at once: 'compose' opens the composer,
  // 'upload' adds a new PDF, and a listed document opens the same upload dialog to replace that
  // document.
  const [dialog, setDialog] = useState<'upload' | 'compose' | ListedDocument | null>(null);
  const search = useCardTask((dspId: string, chosen: typeof filters) =>
    request('find-shared-documents', { dspId, ...searchOf(chosen) }),
  );

  // The mark is a new object on every call and is compared by identity. Even two searches with
  // equal patient and filters are told apart, and only the later one may fill the list.
  const list = async (of: SharedPatient, chosen = filters) => {
    const wanted = { of, chosen };
    awaited.current = wanted;
    const found = await search.run(of.dspId, chosen);
    // Another patient or other filters may have been chosen meanwhile.
    if (awaited.current === wanted) setDocuments(found);
  };
  /** Nothing of the former patient stays: his document could be replaced by the new one's. */
  const choose = (next: SharedPatient | null) => {
    // Comes first so that a search still running for the former patient is dropped, also when
    // `next` is null and no new search follows. The filters are kept and apply to the next patient
    // too.
    awaited.current = null;
    setPatient(next);
    setDocuments(null);
    setRead(null);
    setDialog(null);
    if (next) void list(next);
  };
  const canAdd = patient !== null && isIdentified(patient);
  // `dialog` still holds the value of this render after `setDialog(null)`, so the comparison below
  // sees what was replaced. After 'upload' or 'compose' it is a string, and the document being
  // read stays open.
  const onSent = () => {
    setDialog(null);
    // A replaced document isn't valid any more.
    if (typeof dialog === 'object' && dialog?.documentUniqueId === read?.documentUniqueId) setRead(null);
    if (patient) void list(patient);
  };

  return (
    <WorkspacePage
      actions={
        canAdd && (
          <Button
            variant="default"
            leftSection={<IconPencilPlus size={16} />}
            onClick={() => setDialog('compose')}
          >
            {t('dsp.compose', 'Rédiger un document')}
          </Button>
        )
      }
      mainAction={
        canAdd && (
          <Button leftSection={<IconFilePlus size={16} />} onClick={() => setDialog('upload')}>
            {t('dsp.upload', 'Ajouter un PDF')}
          </Button>
        )
      }
    >
      <div className={classes.columns} data-reading={read !== null} data-fills-page>
        <PatientPanel patient={patient} onChoose={choose} />
        <DocumentsPanel
          key={patient?.dspId}
          {...{ patient, documents, filters, read }}
          isSearching={search.isRunning}
          onFilter={(next) => {
            setFilters(next);
            // `next` is handed over because `filters` keeps its old value until the next render;
            // the default parameter would search with the former filters.
            if (patient) void list(patient, next);
          }}
          onRead={setRead}
          onReplace={canAdd ? setDialog : undefined}
        />
        {patient && read && (
          <DocumentView
            key={read.documentUniqueId}
            patient={patient}
            document={read}
            onClose={() => setRead(null)}
          />
        )}
      </div>
      {patient && dialog === 'compose' && (
        <ComposerDialog patient={patient} onClose={() => setDialog(null)} onSent={onSent} />
      )}
      {patient && dialog && dialog !== 'compose' && (
        <UploadDialog
          patient={patient}
          replaced={dialog === 'upload' ? null : dialog}
          onClose={() => setDialog(null)}
          onSent={onSent}
        />
      )}
    </WorkspacePage>
  );
}
