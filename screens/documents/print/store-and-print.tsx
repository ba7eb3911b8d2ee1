import { Alert, Button } from '@mantine/core';
import { IconDeviceFloppy } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { errorText } from '../../data/refusals.ts';
import type { PrintOutcome } from '../../ui/print/print-panel.tsx';
import type { Paper } from '../../ui/print/replacement-paper.ts';

interface Options {
  /** For a new document: stores it and returns its id. From the second time on it gets that id, to update the row. */
  save?(storedId: number | null): Promise<number>;
  /** Also sends it when it is stored without printing, which the button then says. */
  send?(): Promise<unknown>;
  /** Returns the pages of the document, under the id that it got if it was stored here. */
  paper(storedId: number | null): Paper | Promise<Paper>;
  /** Nothing can be stored now. */
  isDisabled?: boolean;
  /** Called once the document is printed or stored, and by `finish`. */
  onDone(): void;
}

/**
 * The print step of a document that may not be stored yet: pass `panel` to its `PrintPanel`, with `controls` in it. It is
 * stored before it leaves, on paper or as a PDF.
 */
export function useStoreAndPrint({ save, send, paper, isDisabled, onDone }: Options) {
  const { t } = useTranslation();
  const [storedId, setStoredId] = useState<number | null>(null);
  const [isPrinting, setPrinting] = useState(false);
  const [isStoring, setStoring] = useState(false);
  const [isSaved, setSaved] = useState(false);
  const [isUnsure, setUnsure] = useState(false);
  const isStored = useRef(false);
  const lastSave = useRef<Promise<number | null>>(Promise.resolve(null));
  const savedText = t('recordForms.saved', 'Le document est enregistré dans le dossier.');

  /** Saves wait for each other, or a print during a download would store the document twice. */
  const store =
    save &&
    (async () => {
      const before = lastSave.current;
      const saved = before.then(save);
      lastSave.current = saved.catch(() => before);
      setStoring(true);
      const id = await saved.finally(() => setStoring(false));
      isStored.current = true;
      setStoredId(id);
      return id;
    });
  function finish(outcome?: PrintOutcome | 'sent') {
    if (save && isStored.current) {
      const texts = {
        printed: t('recordForms.printed', 'Imprimé, et enregistré dans le dossier.'),
        sent: t('recordForms.sent', 'Envoyé, et enregistré dans le dossier.'),
        perhaps: savedText,
        nothing: savedText,
      };
      notifySuccess(texts[outcome ?? 'nothing']);
    }
    onDone();
  }
  const saving = useMutation({
    mutationFn: async () => {
      await store?.();
      await send?.();
    },
    onSuccess: () => finish(send && 'sent'),
  });

  const storing: ReactNode = save && (
    <>
      <Button
        variant="default"
        leftSection={<IconDeviceFloppy size={16} />}
        disabled={isPrinting || isDisabled}
        loading={saving.isPending}
        onClick={() => saving.mutate()}
      >
        {send
          ? t('printOrdonnanceModal.send', 'Envoyer')
          : t('printOrdonnanceModal.save', 'Enregistrer sans imprimer')}
      </Button>
      {storedId && !isPrinting && <Alert role="status">{savedText}</Alert>}
      {saving.error && (
        <Alert color="red" role="alert">
          {errorText(saving.error)}
        </Alert>
      )}
    </>
  );
  const controls: ReactNode = (
    <>
      {isUnsure && !isPrinting && (
        <Button autoFocus size="lg" onClick={() => finish('perhaps')}>
          {t('printPanel.done', 'Terminé')}
        </Button>
      )}
      {storing}
    </>
  );
  return {
    storedId,
    finish: () => finish(),
    /** The user has the document as a PDF, so closing the step ends its form. After a failed print it leads back there. */
    isSaved,
    controls,
    /** The dialog must stay open. */
    isBusy: isPrinting || saving.isPending,
    /** Whoever else stores the document must wait, or it would be there twice. */
    isStoring,
    panel: {
      async paper() {
        setSaved(false);
        return paper(store ? await store() : storedId);
      },
      onPdfSaved: () => setSaved(!!save),
      /** Who has cancelled the system's dialog still needs the paper. */
      onPrinted: (outcome: PrintOutcome) => (outcome === 'perhaps' ? setUnsure(true) : finish(outcome)),
      isUnsure: isUnsure && !isPrinting,
      isDisabled: saving.isPending || isDisabled,
      setLocked: setPrinting,
    },
  };
}
