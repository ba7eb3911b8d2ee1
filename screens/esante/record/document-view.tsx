/*
 * Reads one shared document and shows it in the way its content allows. `DocumentView` fetches the
 * bytes once when it mounts, and `previewOf` sorts them into a structured document, a file for the
 * general preview, or raw content with a stated problem. That result alone decides what is drawn:
 * `Structured` with its frame and table of coded values, or `DocumentPreview`. If the reading
 * yields nothing, the view closes itself.
 */
import { Alert, Badge, CloseButton, Group, Table, Text, Title } from '@mantine/core';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { CdaError, type CdaPreviewData, type CdaProblem, parseCdaDocument } from '#shared/esante/cda/read.ts';
import { buildCdaPage } from '#shared/esante/cda/view.ts';
import { extensionOfBytes, extensionOfMediaType } from '#shared/files/file-types.ts';
import { useRequest } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { bytesOfBase64 } from '../../ui/base64.ts';
import { Empty, Loading } from '../../ui/pages/states.tsx';
import { useCardTask } from '../card/use-card.tsx';
import type { ListedDocument } from './documents-panel.tsx';
import { printedHl7Day } from './hl7-day.ts';
import classes from './page.module.css';
import type { SharedPatient } from './page.tsx';

/**
 * Typed as a `Record` over `CdaProblem`, so a new kind of problem does not compile until it has
 * its words here.
 */
const problems: Record<CdaProblem, Words> = {
  empty: text('dsp.cdaEmpty', 'Ce document est vide.'),
  unreadable: text('dsp.cdaUnreadable', 'Ce document est endommagé. Voici son contenu brut.'),
  other: text('dsp.cdaOther', 'Ce document n’a pas la forme attendue. Voici son contenu brut.'),
};

/**
 * `mode` tells the cases apart, and each carries just what its display needs. Raw keeps the bytes
 * beside the problem, so the content can still be shown under the warning.
 */
type Preview =
  | { mode: 'structured'; data: CdaPreviewData }
  | { mode: 'raw'; bytes: Blob; problem: CdaProblem }
  | { mode: 'file'; bytes: Blob; type: string };

/**
 * Decides from the content first and from the announced media type second. Bytes recognized as a
 * PDF are a file even when announced as text. A text starting with "Bonjour" is a file too, while
 * one starting with blanks and then "<" goes to the parser. So does an empty text, and so does
 * content for which neither way finds a type.
 */
function previewOf(mimeType: string, base64: string, title?: string): Preview {
  const bytes = bytesOfBase64(base64);
  const type = extensionOfBytes(bytes) ?? extensionOfMediaType(mimeType);
  // Decoding does not throw here: bytes that are not valid UTF-8 become replacement characters.
  // The text serves for the test and the parser, while the blobs are made from the untouched
  // bytes.
  const content = new TextDecoder().decode(bytes);
  // Some send a structured document as a plain text.
  if (type && (type !== 'txt' || /^[^<\s]/.test(content.trimStart())))
    return { mode: 'file', bytes: new Blob([bytes]), type };
  try {
    return { mode: 'structured', data: parseCdaDocument(content, title) };
  } catch (error) {
    // Only a `CdaError` says something about the document and has words in `problems`. Anything
    // else goes on up to the task that called this.
    if (!(error instanceof CdaError)) throw error;
    return { mode: 'raw', bytes: new Blob([bytes]), problem: error.problem };
  }
}

/** One document of the record, beside the list. */
export function DocumentView(props: { patient: SharedPatient; document: ListedDocument; onClose(): void }) {
  const { patient, document, onClose } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const [preview, setPreview] = useState<Preview | null>(null);
  // The task covers the request and the sorting, so an error thrown by `previewOf` is handled like
  // a failed reading.
  const { run, isRunning } = useCardTask(async () => {
    const { documentUniqueId, repositoryUniqueId, homeCommunityId } = document;
    // The document is addressed by all of these ids together, the record's own included, and not
    // by its number alone.
    const place = { dspId: patient.dspId, documentUniqueId, repositoryUniqueId, homeCommunityId };
    const { mimeType, base64 } = await request('read-shared-document', place);
    return previewOf(mimeType, base64, document.title);
  });
  // With no dependencies, the reading happens once per mount. A change of `document` alone does
  // not start another, so showing a different one takes a new mount, for instance through a `key`.
  useEffect(() => {
    // Belongs to this run of the effect. An answer that arrives after the view is gone is dropped;
    // otherwise a late failure would still call `onClose` and could close a document opened in the
    // meantime.
    let isGone = false;
    void run().then((found) => {
      if (isGone) return;
      if (found) setPreview(found);
      else onClose();
    });
    return () => {
      isGone = true;
    };
  }, []);
  // The title inside a structured document wins over the listed one. `||` is used so that an empty
  // title also falls through, down to an empty string. Until the reading is done, the listed title
  // stands in.
  const title = (preview?.mode === 'structured' && preview.data.title) || document.title || '';
  return (
    <section className={classes.document} aria-label={t('dsp.reading', 'Document : {{title}}', { title })}>
      <Group justify="space-between" wrap="nowrap">
        <div>
          <Title order={2} size="h4">
            {title}
          </Title>
          <Text fw={600}>
            {joined(
              ' · ',
              joined(' ', patient.lastname, patient.firstname),
              printedHl7Day(patient.birthDate),
            ) || patient.dspId}
          </Text>
        </div>
        <CloseButton aria-label={t('ui.close', 'Fermer')} onClick={onClose} />
      </Group>
      {!preview && isRunning && <Loading />}
      {preview?.mode === 'structured' && <Structured data={preview.data} id={document.documentUniqueId} />}
      {preview?.mode === 'file' && <DocumentPreview bytes={preview.bytes} name={title} type={preview.type} />}
      {preview?.mode === 'raw' && (
        <>
          <Alert color="yellow">{t(problems[preview.problem].key, problems[preview.problem].french)}</Alert>
          {preview.problem !== 'empty' && <DocumentPreview bytes={preview.bytes} name={title} type="xml" />}
        </>
      )}
    </section>
  );
}

/**
 * Shows what the parser found: who it is about, the details, the text in a frame, then the coded
 * values if there are some.
 */
function Structured({ data, id }: { data: CdaPreviewData; id: string }) {
  const { t } = useTranslation();
  const { patient, effectiveTime, entries } = data;
  const nothing = t('dsp.noNarrative', 'Cette partie est vide.');
  // The page is built again only when the data or the words for an empty part change, so other
  // renders hand the frame the same `srcDoc`.
  const page = useMemo(() => buildCdaPage(data.sections, nothing), [data, nothing]);
  // Missing details stay in the list as empty values and are filtered out before joining, so no
  // separator is left without a neighbour. The level and the document's number close the gaps when
  // the rest is absent.
  const about = [
    effectiveTime && printedHl7Day(effectiveTime.toISOString()),
    data.authorName,
    data.organizationName,
    data.confidentiality,
    t('dsp.level', 'niveau {{level}}', { level: data.level }),
    data.languageCode,
    id,
  ];
  // Taken from the document itself, whereas the heading in `DocumentView` names the patient whose
  // record is open. Both are on screen, so the reader can compare them.
  const person = [
    patient.fullName,
    printedHl7Day(patient.birthDate),
    patient.gender,
    patient.matricule,
    patient.dspId,
  ];
  return (
    <>
      <div>
        <Text>{person.filter(Boolean).join(' · ') || t('dsp.patientUnknown', 'Patient non indiqué')}</Text>
        <Text c="dimmed">{about.filter(Boolean).join(' · ')}</Text>
      </div>
      <iframe
        title={t('dsp.content', 'Contenu du document')}
        // It runs nothing. A link opens in the browser.
        sandbox="allow-popups"
        srcDoc={page}
        className={classes.frame}
      />
      {entries.length > 0 && <Entries entries={entries} />}
      {data.sections.length === 0 && <Empty>{nothing}</Empty>}
    </>
  );
}

/**
 * The rows are only displayed, never moved or edited, so their index will do as a key. Value and
 * unit are joined and trimmed: "72" with "kg" gives "72 kg", "72" without a unit gives "72", and
 * an empty value without a unit gives the dash.
 */
function Entries({ entries }: Pick<CdaPreviewData, 'entries'>) {
  const { t } = useTranslation();
  return (
    <div style={{ maxHeight: '30%', overflow: 'auto' }}>
      <Table aria-label={t('dsp.entries', 'Valeurs codées')}>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('dsp.entryName', 'Donnée')}</Table.Th>
            <Table.Th>{t('dsp.entryValue', 'Valeur')}</Table.Th>
            <Table.Th>{t('dsp.entryCode', 'Code')}</Table.Th>
            <Table.Th>{t('dsp.type', 'Type')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {entries.map(({ code, displayName, value, unit, valueType }, index) => (
            <Table.Tr key={index}>
              <Table.Td>{displayName ?? '–'}</Table.Td>
              <Table.Td>{`${value} ${unit ?? ''}`.trim() || '–'}</Table.Td>
              <Table.Td>{code}</Table.Td>
              <Table.Td>
                <Badge variant="light" color={valueType === 'PQ' ? undefined : 'gray'}>
                  {valueType}
                </Badge>
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </div>
  );
}
