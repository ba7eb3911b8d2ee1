import { Anchor, Group, Text, Title } from '@mantine/core';
import { Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { Text as Wording } from '../data/text.ts';
import { useBreadcrumbs } from './breadcrumbs.ts';
import classes from './page-frame.module.css';

/** A page under its title: where one is, what can be done here, then the content. */
export function PageFrame({
  title,
  actions,
  width = 'full',
  children,
}: {
  /** Where the page is about something with a name, such as a patient; otherwise the title of its row. */
  title?: string;
  actions?: ReactNode;
  /** "form" keeps lines of fields at a length that can be read. */
  width?: 'full' | 'form';
  children: ReactNode;
}) {
  const { t } = useTranslation();
  const word = ({ key, french }: Wording) => t(key, french);
  const trail = useBreadcrumbs();
  const here = trail.at(-1);
  return (
    <div className={classes.page} data-width={width}>
      <header className={classes.head}>
        <div className={classes.place}>
          {trail.slice(0, -1).map(({ path, title: above }) => (
            <Fragment key={path}>
              <Anchor component={Link} to={path} c="dimmed">
                {word(above)}
              </Anchor>
              <Text span c="dimmed" aria-hidden>
                ›
              </Text>
            </Fragment>
          ))}
          <Title order={1}>{title ?? (here && word(here.title))}</Title>
        </div>
        <Group gap="sm">{actions}</Group>
      </header>
      {children}
    </div>
  );
}
