import { Alert, Button, Checkbox } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { renderPracticeSheet, renderPrescription } from '#shared/prescriptions/pages.ts';
import { namedBlocks, type PrescriptionHead, trimLines } from '#shared/prescriptions/prescription.ts';
import { isUnanswered } from '../../data/bridge.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { useRecordSettings } from '../../record/layout/record-layout.ts';
import { NotesMissingInText } from '../../record/page/record-failures.tsx';
import { SlotContent, useExtensions } from '../../shell/extensions.tsx';
import { isTextAttached, textOf, useComposer } from '../composer/store.ts';
import { type ComposerDialogProps, letterDialogs } from '../extension-points.ts';
import { undecided } from '../lines/renamed.ts';
import { NewPrescriptionDialog } from './print-dialog.tsx';
import { notedTypesIn, useRecordTokens } from './record-tokens.ts';

/** Older prescriptions state no day. */
const WEIGHT_LINE = /^Poids : [\d.,]+ kg( \(\d\d\/\d\d\/\d{4}\))?$/;

/** Stores and prints the medicines, with the text if the doctor wants it, or the text alone. */
export function ComposerPrintDialog({ patientId, onClose }: ComposerDialogProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const composer = useComposer(patientId);
  const [written] = useState(composer.state);
  const [issuer] = useState(() => composer.issuer());
  const hasMedicines = written.tab === 'medications';
  const blocks = hasMedicines ? namedBlocks(written.blocks) : [];
  const withoutInstructions = blocks.filter(undecided).map(({ line1 }) => line1);
  const nextId = useAnswer(
    hasMedicines ? 'get-medications-list-next-id' : 'get-texts-next-id',
    {},
    { staleTime: 0 },
  );
  const context = useAnswer('get-document-context', { patientId }).data;
  const { fill, latestWeight } = useRecordTokens(patientId);
  const addsWeight = useRecordSettings().data?.historyActions.addWeightByDefault;
  const [chosenWeight, setWithWeight] = useState<boolean>();
  const [withText, setWithText] = useState(!hasMedicines || isTextAttached(written));
  const [isAnalys, setAnalys] = useState(!hasMedicines && written.isAnalys);
  const [letterDialog] = useExtensions(letterDialogs);
  // What was typed is then in the record, and no letter can be made of it any more.
  const [isStored, setStored] = useState(false);
  const [isLetter, setLetter] = useState(!hasMedicines && written.isLetter);
  // A renewal brings the weight of its time along, on which a dose must not be based. The latest takes its place. If there
  // is none, only one that states its day stays.
  const textLines = written.textLines.filter(({ line_id, line_text }) => {
    const [isWeight, day] = WEIGHT_LINE.exec(line_text) ?? [];
    return !(line_id && isWeight && (latestWeight || !day));
  });
  const hadWeight = textLines.length < written.textLines.length;
  // The default is for prescriptions: the letter's dialog has no box to take the weight out again.
  const withWeight = chosenWeight ?? (hadWeight || (!!addsWeight && !isLetter));

  const template = withText ? textOf({ textLines }) : '';
  const typed = context ? fill(template, context, isLetter).trimEnd() : '';
  // The store returns lines trimmed, and the first print must look like every later one.
  const text = joined('\n\n', trimLines(typed), withWeight && latestWeight ? `Poids : ${latestWeight}` : '');

  const store = issuer([
    ...(hasMedicines ? ['medications' as const] : []),
    ...(withText ? ['text' as const] : []),
  ]);
  async function save(head: PrescriptionHead, storedId: number | null): Promise<number> {
    try {
      const id = await storeAs(head, storedId);
      setStored(true);
      return id;
    } catch (error) {
      // Its answer may only have been lost.
      if (isUnanswered(error)) setStored(true);
      throw error;
    }
  }
  function storeAs(head: PrescriptionHead, storedId: number | null): Promise<number> {
    if (hasMedicines) {
      const body = { ...head, medicationBlocks: blocks, attached_text: text };
      return store(storedId, 'add-medications-list', { patientId, ...body }, (id) =>
        request('update-medications-list', { id, ...body, base: null }),
      );
    }
    const body = { ...head, text, is_analys: isAnalys };
    return store(storedId, 'add-text', { patientId, ...body }, (id) =>
      request('update-text', { id, ...body, base: null }),
    );
  }

  const notice = (
    <>
      <NotesMissingInText {...{ patientId }} typeIds={notedTypesIn(template)} isOfAll={isLetter} />
      {withoutInstructions.length > 0 && (
        <Alert color="yellow" role="alert" p="xs">
          {t('composer.withoutInstructions', 'Sans posologie : {{names}}', {
            names: withoutInstructions.join(' ; '),
          })}
        </Alert>
      )}
    </>
  );
  // The letter must not open on a text whose tokens are still to be filled.
  if (isLetter && letterDialog && context)
    return (
      <SlotContent
        slot={letterDialog}
        props={{ patientId, onClose, content: { blocks, text }, store, notice }}
      />
    );
  return (
    <NewPrescriptionDialog
      {...{ patientId, save, notice, onClose }}
      id={nextId}
      title={t('composer.prescription', 'Ordonnance')}
      hasParticulars={!isAnalys}
      render={(id, head, context) =>
        isAnalys
          ? renderPracticeSheet(head, text, context)
          : renderPrescription(id, head, { blocks, text }, context)
      }
    >
      {hasMedicines && textOf({ textLines }).trim() && (
        <Checkbox
          label={t('composer.includeText', 'Joindre le texte')}
          checked={withText}
          onChange={({ currentTarget }) => setWithText(currentTarget.checked)}
        />
      )}
      {!hasMedicines && (
        <Checkbox
          label={t('composer.asLabRequest', 'Demande d’analyses, sur papier du cabinet')}
          checked={isAnalys}
          onChange={({ currentTarget }) => setAnalys(currentTarget.checked)}
        />
      )}
      {latestWeight && (
        <Checkbox
          label={t('composer.addWeight', 'Indiquer le poids : {{weight}}', { weight: latestWeight })}
          checked={withWeight}
          onChange={({ currentTarget }) => setWithWeight(currentTarget.checked)}
        />
      )}
      {letterDialog && !isStored && (
        <Button variant="default" onClick={() => setLetter(true)}>
          {t('composer.asLetter', 'En faire une lettre')}
        </Button>
      )}
    </NewPrescriptionDialog>
  );
}
