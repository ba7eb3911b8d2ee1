/*
 * Turns the features' pages into the routes of the browser router. The code of a page comes
 * through `lazy` and is wrapped, from the outside in, in the check of the right, the page's gate
 * and, for a shared page, a doctor to work as. The check reads the installation when it renders,
 * not when the route is made, so a change of rights needs no new router. Errors of the routes
 * arrive in `Fault`.
 */
import { Button } from '@mantine/core';
import { ModalsProvider } from '@mantine/modals';
import { type ComponentType, type PropsWithChildren, use } from 'react';
import { useTranslation } from 'react-i18next';
import { createBrowserRouter, Link, type RouteObject, useRouteError } from 'react-router';
import { WindowDoctor } from '../data/operations.ts';
import { BeforeAccount } from '../ui/pages/breadcrumbs.ts';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Empty, Failed } from '../ui/pages/states.tsx';
import { App } from './app.tsx';
import { PagesContext, useInstallation } from './context.ts';
import { ExtensionsContext } from './extensions.tsx';
import { type Feature, pagesOf } from './feature.ts';
import { leaveDoctor } from './leave.ts';
import { breadcrumbsOf, canAccess, type Page } from './page.ts';
import { MainPage } from './pages/main-page.tsx';
import { MissingPage } from './pages/missing-page.tsx';
import { usePracticeDoctors } from './practice-doctors.ts';

/** The list of pages as routes inside the application's frame. */
export function createRouter(features: readonly Feature[]) {
  // Computed once for each router, so the page objects keep their identity and order. The hub
  // pages compare them by identity, and `usePageGroups` calls one hook for each page in this
  // order.
  const pages = pagesOf(features);
  const extensions = features.flatMap((feature) => feature.extensions ?? []);
  return createBrowserRouter([
    {
      element: (
        <PagesContext value={pages}>
          <ExtensionsContext value={extensions}>
            <ModalsProvider>
              <App />
            </ModalsProvider>
          </ExtensionsContext>
        </PagesContext>
      ),
      // Stands in while the code or the loader of the first address is still pending.
      HydrateFallback: () => <div data-startup-loading />,
      ErrorBoundary: Fault,
      children: [
        { path: '/', Component: MainPage },
        { path: '/leave', loader: leaveDoctor },
        ...pages.map((page) => ({ ...routeOf(page), handle: breadcrumbsOf(page, pages) })),
        { path: '*', Component: MissingPage },
      ],
    },
  ]);
}

function routeOf(page: Page): RouteObject {
  return {
    path: page.path,
    ErrorBoundary: Fault,
    lazy: async () => {
      // Page and gate are fetched side by side, and either one failing rejects both. `Open` is no
      // promise, and `Promise.all` passes it through as it is.
      const [Content, Gate] = await Promise.all([load(page.load), page.gate ? load(page.gate) : Open]);
      // Made here and not during a render: the router keeps what `lazy` returns, so the component
      // type stays the same and the page isn't mounted anew, with its state lost, at each render.
      const Framed = () => (
        <Guarded page={page}>
          <Gate>
            {page.atStart?.isShared ? (
              <AsAnyDoctor>
                <Content />
              </AsAnyDoctor>
            ) : (
              <Content />
            )}
          </Gate>
        </Guarded>
      );
      return { Component: Framed };
    },
  };
}

/**
 * Stands outside the gate, so that neither the gate nor the page is mounted without the right. A
 * page that needs `settings.access` passes at once where `isMulti` is false, even with no user.
 */
function Guarded({ page, children }: PropsWithChildren<{ page: Page }>) {
  const { t } = useTranslation();
  const installation = useInstallation();
  if (canAccess(page, installation)) return children;
  // Without users there is no administrator to ask.
  if (!installation.user)
    return (
      <WorkspacePage>
        <Empty
          action={
            <Button component={Link} to="/practice/users">
              {t('frame.firstPassword', 'Créer le premier mot de passe')}
            </Button>
          }
        >
          {t(
            'frame.needsUsers',
            'Cette page s’ouvre avec un mot de passe personnel, et personne n’en a encore dans ce cabinet.',
          )}
        </Empty>
      </WorkspacePage>
    );
  return (
    <WorkspacePage>
      <Empty>
        {t(
          'frame.accessDenied',
          'Vous n’avez pas le droit d’ouvrir cette page. Un administrateur du cabinet peut vous le donner.',
        )}
      </Empty>
    </WorkspacePage>
  );
}

/**
 * The window's own doctor goes first; without one, the first code of the practice is lent to the
 * content. With no own doctor and the codes A and B, the content works as A, and `BeforeAccount`
 * is true to mark that no account is open.
 */
function AsAnyDoctor({ children }: PropsWithChildren) {
  const own = use(WindowDoctor);
  const [first] = usePracticeDoctors();
  return (
    <WindowDoctor value={own ?? first}>
      <BeforeAccount value={!own}>{children}</BeforeAccount>
    </WindowDoctor>
  );
}

/**
 * Takes the place of a missing gate, so that `Framed` needs no second form.
 */
const Open = ({ children }: PropsWithChildren) => children;

/**
 * A class of its own, by which `Fault` tells code that failed to load from an error thrown by the
 * page itself.
 */
class PageNotLoadedError extends Error {}

function load<Props>(get: () => Promise<ComponentType<Props>>): Promise<ComponentType<Props>> {
  // Whatever the import failed with stays attached as the cause.
  return get().catch((cause) => {
    throw new PageNotLoadedError('the page could not be loaded', { cause });
  });
}

/** A page whose code failed to load can be retried. Any other error goes up to the window's error boundary. */
function Fault() {
  const error = useRouteError();
  if (!(error instanceof PageNotLoadedError)) throw error;
  // Trying again loads the whole window anew, so the route's `lazy` runs from the start at the
  // same address.
  return (
    <WorkspacePage>
      <Failed error={error} retry={() => location.reload()} />
    </WorkspacePage>
  );
}
