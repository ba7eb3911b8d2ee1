import { Box, VisuallyHidden } from '@mantine/core';
import { type ComponentProps, createContext, type ReactNode, type Ref, useId, useState } from 'react';
import classes from './layouts.module.css';
import { MainActionSlot } from './main-action.tsx';
import { PageTitle } from './page-title.tsx';

interface PageProps {
  /** Replaces the title from the manifest. */
  title?: string;
  /** Filters and secondary buttons, between the title and the main action. */
  actions?: ReactNode;
  /** The page's one filled button, at the top right. Deeper components use `MainAction`. */
  mainAction?: ReactNode;
  children: ReactNode;
}

/** A list that takes the page's height and scrolls in itself, with the selected row in a `SidePanel`. */
export function ListPage({
  toolbar,
  panel,
  ref,
  children,
  ...page
}: PageProps & {
  /** One row above the list: tabs, filters, or actions on the marked rows. */
  toolbar?: ReactNode;
  panel?: ReactNode;
  /** The element around the list and the panel. */
  ref?: Ref<HTMLDivElement>;
}) {
  return (
    <Frame layout="list" {...page}>
      {toolbar && <div className={classes.toolbar}>{toolbar}</div>}
      <div ref={ref} className={classes.split} data-fills-page>
        <div className={classes.list}>{children}</div>
        {panel}
      </div>
    </Frame>
  );
}

/** The details of a `ListPage`'s selected row. */
export function SidePanel({ className = '', ...props }: ComponentProps<'aside'> & { 'aria-label': string }) {
  return <aside {...props} className={`${classes.panel} ${className}`} />;
}

/** The id of the name in a page's banner, which names the whole page. */
export const BannerNameId = createContext<string | undefined>(undefined);

/** The full width and height, for work on one thing. A child with `data-fills-page` takes the remaining height. */
export function WorkspacePage({
  banner,
  footer,
  isCompact = false,
  ...page
}: PageProps & {
  /** A band above the title, such as the patient header. It doesn't scroll. */
  banner?: ReactNode;
  /** A band under the content. It doesn't scroll. */
  footer?: ReactNode;
  /** Leaves out the title row and narrows the margins. The banner then holds the page's actions. */
  isCompact?: boolean;
}) {
  const nameId = useId();
  return (
    // A screen reader says the name whenever the focus comes from elsewhere.
    <Box
      className={classes.workspace}
      data-layout="workspace"
      role="group"
      aria-labelledby={banner ? nameId : undefined}
      aria-label={banner ? undefined : page.title}
    >
      <BannerNameId value={nameId}>{banner}</BannerNameId>
      {isCompact ? (
        <div className={classes.compact}>
          <VisuallyHidden component="h1">{page.title}</VisuallyHidden>
          {page.children}
        </div>
      ) : (
        <Frame layout="workspace" {...page} />
      )}
      {footer}
    </Box>
  );
}

/** `Section`s in one column of readable width. */
export function SettingsPage(page: PageProps) {
  return <Frame layout="settings" {...page} />;
}

function Frame({
  layout,
  title,
  actions,
  mainAction,
  children,
}: PageProps & { layout: 'list' | 'workspace' | 'settings' }) {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  return (
    <div className={classes.page} data-layout={layout}>
      <div className={classes.head}>
        <PageTitle title={title} />
        {actions && <div className={classes.actions}>{actions}</div>}
      </div>
      <div className={classes.body}>
        <MainActionSlot value={slot}>{children}</MainActionSlot>
      </div>
      {/* Last in the document, so that Tab reaches it after the fields. */}
      <div ref={setSlot} className={classes.mainAction}>
        {mainAction}
      </div>
    </div>
  );
}
