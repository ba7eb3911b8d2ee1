import '@fontsource-variable/ibm-plex-sans';
import { MantineProvider } from '@mantine/core';
import '@mantine/core/styles.css';
import '@mantine/dates/styles.css';
import { Notifications } from '@mantine/notifications';
import '@mantine/notifications/styles.css';
import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { RouterProvider } from 'react-router';
import { ErrorBoundary } from './frame/error-boundary.tsx';
import { makeRouter } from './frame/route-table.tsx';
import { SaveBeforeCloseDialogs } from './frame/save-before-close-dialogs.tsx';
import { pages } from './pages.ts';
import { answers, followChanges } from './ui/data.ts';
import { followCloseRequests } from './ui/save-before-close.ts';
import './ui/theme.css';
import { cssVariables, theme } from './ui/theme.ts';

void document.fonts.load('1em "IBM Plex Sans Variable"');
followChanges();
followCloseRequests();
createRoot(document.getElementById('root')!).render(
  <MantineProvider theme={theme} cssVariablesResolver={cssVariables} defaultColorScheme="light">
    <QueryClientProvider client={answers}>
      <Notifications position="bottom-right" autoClose={2000} />
      <ErrorBoundary>
        <RouterProvider router={makeRouter(pages)} />
      </ErrorBoundary>
      <SaveBeforeCloseDialogs />
    </QueryClientProvider>
  </MantineProvider>,
);
