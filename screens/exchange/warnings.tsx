/*
 * Turns the warnings of a preview or of a finished import into one yellow alert, or into nothing
 * when there are none.
 */
import { Alert, List } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { ImportPreview } from './import-steps.tsx';
import { warningTexts } from './words.ts';

/** One line for each kind of problem, and for each name that it concerns. */
export function Warnings({ warnings }: { warnings: ImportPreview['warnings'] }) {
  const { t } = useTranslation();
  // The finished sentences are compared, so the same code with the same detail appears once, and
  // each line can serve as its own key.
  const lines = new Set(
    warnings.map(({ code, detail }) => {
      const { key, french } = warningTexts[code]!;
      return t(key, french, { detail });
    }),
  );
  if (!lines.size) return null;
  return (
    <Alert color="yellow">
      <List listStyleType={lines.size > 1 ? undefined : 'none'}>
        {[...lines].map((line) => (
          <List.Item key={line}>{line}</List.Item>
        ))}
      </List>
    </Alert>
  );
}
