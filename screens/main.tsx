import { MantineProvider } from '@mantine/core';
import '@mantine/core/styles.css';
import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { answers, followChanges, useAction, useAnswer } from './ui/data.ts';

void followChanges();
createRoot(document.getElementById('root')!).render(
  <MantineProvider defaultColorScheme="auto">
    <QueryClientProvider client={answers}>
      <Probe />
    </QueryClientProvider>
  </MantineProvider>,
);

function Probe() {
  const lang = useAnswer('get-lang', {});
  const setLang = useAction('set-lang');
  return (
    <button type="button" onClick={() => setLang.mutate({ lang: 'de' })}>
      {lang.data ?? 'aucune langue'}
    </button>
  );
}
