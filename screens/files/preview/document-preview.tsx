import { Stack } from '@mantine/core';
import i18next from 'i18next';
import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { extensionOfBytes, isKnownExtension, SIGNATURE_BYTES } from '#shared/files/file-types.ts';
import { fetchFile } from '../../data/bridge.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Empty, Failed, Loading } from '../../ui/pages/states.tsx';
import classes from './preview.module.css';
import type { ViewerProps } from './viewer.ts';
import { effectiveType, viewers } from './viewers.ts';

interface Props {
  /** The bytes, or their address from `fileUrl`. A new value loads a new document, so keep a Blob in state. */
  bytes: Blob | string;
  name: string;
  /** The file's extension. */
  type: string | null;
  patientId?: number | null;
  /** Offered when the document can't be shown, such as a button that opens it in another program. */
  fallback?: ReactNode;
  /** In a dialog without a field: Page Down then scrolls the document at once. */
  takesFocus?: boolean;
}

interface Outcome {
  /** What was loaded. The outcome of an earlier document is never shown. */
  of: Blob | string;
  shown?: { View: ComponentType<ViewerProps>; blob: Blob };
  error?: Error;
}

/** Shows a document, stored or not, in the viewer for its type. It fills its parent, and scrolls in itself. */
export function DocumentPreview({ bytes, name, type: given, patientId = null, fallback, takesFocus }: Props) {
  const { t } = useTranslation();
  const type = effectiveType(given, name);
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    const loading = new AbortController();
    const settle = (result: Omit<Outcome, 'of'>) =>
      loading.signal.aborted || setOutcome({ of: bytes, ...result });
    setOutcome(null);
    loadDocument(bytes, type, loading.signal).then(
      (shown) => settle({ shown }),
      (error) => settle({ error }),
    );
    return () => loading.abort();
  }, [bytes, type, attempt]);

  const current = outcome?.of === bytes ? outcome : null;
  return (
    <section
      className={classes.desk}
      aria-label={t('preview.label', 'Aperçu : {{name}}', { name })}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll the document
      tabIndex={0}
      data-document-preview
      data-autofocus={takesFocus || undefined}
    >
      {!current ? (
        <Loading />
      ) : current.error ? (
        <Stack p="lg">
          <Failed
            error={current.error}
            retry={current.error instanceof ExplainedError ? undefined : () => setAttempt(attempt + 1)}
          />
          {fallback && <div>{fallback}</div>}
        </Stack>
      ) : current.shown ? (
        <current.shown.View
          blob={current.shown.blob}
          {...{ name, patientId }}
          onUnreadable={(error) => setOutcome((now) => (now === current ? { of: bytes, error } : now))}
        />
      ) : (
        <Empty action={fallback}>
          {t('preview.noViewer', 'Vuzo n’affiche pas les fichiers « .{{type}} ».', { type })}
        </Empty>
      )}
    </section>
  );
}

async function loadDocument(
  bytes: Blob | string,
  given: string,
  signal: AbortSignal,
): Promise<Outcome['shown']> {
  const viewersOf = (type: string) => viewers.filter(({ types }) => types.includes(type));
  if (isKnownExtension(given) && viewersOf(given).length === 0) return undefined;
  const blob = typeof bytes === 'string' ? await fetchFile(bytes, signal) : bytes;
  const type = isKnownExtension(given) ? given : ((await extensionOfBlob(blob)) ?? given);
  const candidates = viewersOf(type);
  if (candidates.length === 0) return undefined;
  if (blob.size === 0) throw new ExplainedError(i18next.t('preview.empty', 'Ce fichier est vide.'));
  const start = await blob.slice(0, 4096).text();
  const viewer = candidates.find(({ matches }) => matches?.(start, type) ?? true);
  // A browser recognises other pictures by their content, but an SVG only by its media type.
  const typed = type === 'svg' ? blob.slice(0, blob.size, 'image/svg+xml') : blob;
  return viewer && { View: await viewer.load(), blob: typed };
}

const extensionOfBlob = async (blob: Blob) =>
  extensionOfBytes(new Uint8Array(await blob.slice(0, SIGNATURE_BYTES).arrayBuffer()));
