/*
 * Starts the window: it sets up what the screens rely on, creates the router from the features and
 * renders the app. The setup calls come before the render, so the first screen already finds
 * refusal texts and subscriptions in place. The error boundary encloses the router alone; notices,
 * closing dialogs and the restart notice are its siblings and stay when a page fails.
 */
import '@fontsource-variable/ibm-plex-sans';
import { MantineProvider } from '@mantine/core';
import '@mantine/core/styles.css';
import '@mantine/dates/styles.css';
import '@mantine/notifications/styles.css';
import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { RouterProvider } from 'react-router';
import { queryClient, subscribeToChanges } from './data/operations.ts';
import { setRefusalTexts } from './data/refusals.ts';
import { features } from './features.ts';
import { ErrorBoundary } from './shell/error-boundary.tsx';
import { SlotContent } from './shell/extensions.tsx';
import { refusalsOf } from './shell/feature.ts';
import { Notices } from './shell/notices.tsx';
import { createRouter } from './shell/router.tsx';
import { SaveBeforeCloseDialogs } from './shell/save-before-close-dialogs.tsx';
import { keepUndoInField } from './ui/forms/undo.ts';
import { subscribeToCloseRequests } from './ui/pages/save-before-close.ts';
import './ui/theme.css';
import { cssVariables, theme } from './ui/theme.ts';
import { RestartNotice } from './updates/restart-notice.tsx';

/** A newer version may have mended what stopped the window. */
const updatePanel = { load: async () => (await import('./updates/update-panel.tsx')).UpdatePanel };

// Starts loading the font early, without holding up the first render.
void document.fonts.load('1em "IBM Plex Sans Variable"');
// The texts come from the manifests of all features, so this must run before a refusal is put into
// words.
setRefusalTexts(refusalsOf(features));
subscribeToChanges();
subscribeToCloseRequests();
keepUndoInField();

export const router = createRouter(features);
// The query client encloses the siblings of the router too, so they share its cache with the
// pages.
createRoot(document.getElementById('root')!).render(
  <MantineProvider theme={theme} cssVariablesResolver={cssVariables} defaultColorScheme="light">
    <QueryClientProvider client={queryClient}>
      <Notices />
      <ErrorBoundary offer={<SlotContent slot={updatePanel} props={{}} />}>
        <RouterProvider router={router} />
      </ErrorBoundary>
      <SaveBeforeCloseDialogs />
      <RestartNotice />
    </QueryClientProvider>
  </MantineProvider>,
);
