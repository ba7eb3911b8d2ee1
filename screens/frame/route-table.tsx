/*
 * Turns the list of pages into the router of the application. All routes lie inside one frame
 * without a path, which hands the list on through PagesContext. A page's program and its gate are
 * fetched when its route is first opened, then wrapped in its trail of hubs. A failed fetch is
 * marked by its own error class, by which Fault tells it from other errors.
 */
import type { ComponentType, PropsWithChildren } from 'react';
import { createBrowserRouter, type RouteObject, useRouteError } from 'react-router';
import { PageFrame } from '../ui/page-frame.tsx';
import { Failed } from '../ui/states.tsx';
import { Trail } from '../ui/trail.ts';
import { App } from './app.tsx';
import { PagesContext } from './context.ts';
import { MainPage } from './main-page.tsx';
import { MissingPage } from './missing-page.tsx';
import type { Page } from './page.ts';

/** The list of pages as routes inside the application's frame. */
export function makeRouter(pages: readonly Page[]) {
  return createBrowserRouter([
    {
      element: (
        <PagesContext value={pages}>
          <App />
        </PagesContext>
      ),
      // Shows nothing while the first page is being fetched.
      HydrateFallback: () => null,
      ErrorBoundary: Fault,
      children: [
        { path: '/', Component: MainPage },
        ...pages.map((page) => routeOf(page, trailOf(page, pages))),
        { path: '*', Component: MissingPage },
      ],
    },
  ]);
}

function routeOf(page: Page, trail: readonly Page[]): RouteObject {
  return {
    path: page.path,
    ErrorBoundary: Fault,
    lazy: async () => {
      // Both are fetched side by side; a page without a gate gets Open in its place.
      const [Content, Gate] = await Promise.all([load(page.load), page.gate ? load(page.gate) : Open]);
      const Framed = () => (
        <Trail value={trail}>
          <Gate>
            <Content />
          </Gate>
        </Trail>
      );
      return { Component: Framed };
    },
  };
}

/**
 * Passes its content through, so Framed needs no case for a missing gate.
 */
const Open = ({ children }: PropsWithChildren) => children;

/** The hubs above a page, then the page. */
function trailOf(page: Page, pages: readonly Page[]): Page[] {
  // A page without a hub ends the climb. Hubs must not point at each other in a circle, or this
  // never ends.
  const hub = pages.find(({ path }) => path === page.hub);
  return hub ? [...trailOf(hub, pages), page] : [page];
}

class PageNotLoadedError extends Error {}

function load<Props>(get: () => Promise<ComponentType<Props>>): Promise<ComponentType<Props>> {
  // The first error is kept as the cause.
  return get().catch((cause) => {
    throw new PageNotLoadedError('the page could not be loaded', { cause });
  });
}

/** A page whose program didn't arrive can be asked for again; a fault in one goes up to the whole window. */
function Fault() {
  const error = useRouteError();
  if (!(error instanceof PageNotLoadedError)) throw error;
  return (
    <PageFrame>
      <Failed error={error} retry={() => location.reload()} />
    </PageFrame>
  );
}
