import { Indicator } from '@mantine/core';
import { useHotkeys } from '@mantine/hooks';
import type { CSSProperties, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation, useNavigate } from 'react-router';
import {
  awaitNextField,
  drawnPatient,
  isDialogOpen,
  isPageLeft,
  isPatientComing,
} from '../ui/pages/awaited-page.ts';
import { useBreadcrumbs } from '../ui/pages/breadcrumbs.ts';
import type { Page } from './page.ts';
import classes from './rail.module.css';

type RailPage = Pick<Page, 'path' | 'title' | 'icon' | 'rail'>;

interface Props {
  pages: readonly RailPage[];
  /** What stands before the entries of each end. */
  top?: ReactNode;
  bottom?: ReactNode;
  /** What stands after all entries. */
  foot?: ReactNode;
  style?: CSSProperties;
}

/** The band at the left edge: one entry for each main area. */
export function Rail({ pages, top, bottom, foot, style }: Props) {
  const { t } = useTranslation();
  const entries = (end: 'bottom' | undefined) =>
    pages.filter(({ rail }) => rail?.end === end).map((page) => <Entry key={page.path} page={page} />);
  return (
    <nav className={classes.rail} style={style} aria-label={t('rail.label', 'Navigation')}>
      <div>
        {top}
        {entries(undefined)}
      </div>
      <div>
        {bottom}
        {entries('bottom')}
        {foot}
      </div>
    </nav>
  );
}

const noCount = () => 0;
const always = () => true;
const never = () => false;
const nothing = () => undefined;

function Entry({ page }: { page: RailPage }) {
  const { t } = useTranslation();
  const { id, label = page.title, hotkey } = page.rail ?? {};
  const { useCount = noCount, useIsShown = always, useIsHere = never } = page.rail ?? {};
  const { useTarget = () => page.path, useDialog = nothing } = page.rail ?? {};
  const isShown = useIsShown();
  const count = useCount();
  const { pathname, state } = useLocation();
  const trail = useBreadcrumbs().map(({ path }) => path);
  const isHere = useIsHere() || [pathname, ...trail].includes(page.path);
  const target = useTarget();
  const openDialog = useDialog();
  const navigate = useNavigate();
  const go = () => {
    const ofPage = document.querySelector<HTMLElement>(`main [aria-keyshortcuts=${hotkey}]`);
    // Ignore the shortcut while a dialog is open, or while it would still mean the patient before. Another page of the same
    // one, such as the print of his invoice, may still be coming: only what a button does for him waits for it.
    if (isDialogOpen() || isPatientComing(ofPage ? undefined : drawnPatient())) return;
    // The page of a patient who was just chosen is drawn before its address names him.
    const isThere = pathname === target && !state?.patientId && !drawnPatient();
    if (openDialog || !isThere) awaitNextField();
    const first =
      isThere && !isPageLeft() && document.querySelector<HTMLInputElement>('main input[data-autofocus]');
    if (ofPage) ofPage.click();
    else if (openDialog) openDialog();
    // Drawing the page anew would take away what is typed meanwhile.
    else if (first) first.select();
    else void navigate(target);
  };
  useHotkeys(hotkey ? [[hotkey, go]] : [], []);
  if (!isShown) return null;
  return (
    <Link
      id={id}
      to={target}
      title={hotkey}
      aria-keyshortcuts={hotkey}
      className={classes.entry}
      aria-current={isHere ? 'page' : undefined}
      aria-haspopup={openDialog && 'dialog'}
      onClick={(event) => {
        if (!openDialog) return;
        event.preventDefault();
        openDialog();
      }}
    >
      <Indicator label={count} disabled={count === 0} color="red.9" size={16} offset={2}>
        {page.icon && <page.icon size={22} stroke={1.6} />}
      </Indicator>
      <span>{t(label.key, label.french)}</span>
    </Link>
  );
}
