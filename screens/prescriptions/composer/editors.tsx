/*
 * Holds the editors for medicines and for free text. Both are controlled by the composer of the
 * patient: they render a slice of its state and write each change straight back, so they keep no
 * copy of the content that could get out of step with it.
 */
import { Button } from '@mantine/core';
import { IconShieldCheck } from '@tabler/icons-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import { useSlice } from '../../data/observable.ts';
import { useKeptCaret } from '../../ui/forms/kept-caret.ts';
import { VidalCheckModal } from '../check/check-dialog.tsx';
import { MedicationLines } from '../lines/medication-lines.tsx';
import classes from './composer.module.css';
import { textOf, useComposer } from './store.ts';

export function MedicationComposer({ patientId }: { patientId: number }) {
  const composer = useComposer(patientId);
  // The same blocks go to the lines and to the open check, so the check is passed later changes,
  // too. Its button needs at least one block that `namedBlocks` keeps, but the dialog gets the
  // whole list.
  const blocks = useSlice(composer, (state) => state.blocks);
  const { t } = useTranslation();
  const [isChecking, setChecking] = useState(false);
  return (
    <>
      <MedicationLines blocks={blocks} onChange={(changed) => composer.set({ blocks: changed })} />
      {namedBlocks(blocks).length > 0 && (
        <Button
          variant="subtle"
          size="compact-sm"
          flex="none"
          m="xs"
          mr="auto"
          leftSection={<IconShieldCheck size={16} />}
          onClick={() => setChecking(true)}
        >
          {t('vidalCheck.button', 'Vérifier avec VIDAL')}
        </Button>
      )}
      {isChecking && (
        <VidalCheckModal patientId={patientId} blocks={blocks} onClose={() => setChecking(false)} />
      )}
    </>
  );
}

export function TextComposer({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const composer = useComposer(patientId);
  // The text is derived from the state by `textOf` and written through `setText`, not stored as
  // one field. `useKeptCaret` gets the area and this value, because a value set from outside can
  // move the caret of a textarea.
  const text = useSlice(composer, textOf);
  const area = useRef<HTMLTextAreaElement>(null);
  useKeptCaret(area, text);
  const isLetter = useSlice(composer, (state) => state.isLetter);
  // Serves as both name and placeholder, so an empty field shows which of the two is being
  // written.
  const label = isLetter
    ? t('editPrescription.kindLetter', 'Lettre')
    : t('composer.textPlaceholder', 'Texte de l’ordonnance');
  return (
    <label className={classes.textBox}>
      <textarea
        ref={area}
        data-composer-focus
        data-spellcheck-field
        className={classes.text}
        aria-label={label}
        placeholder={label}
        value={text}
        onChange={({ currentTarget }) => composer.setText(currentTarget.value)}
      />
    </label>
  );
}
