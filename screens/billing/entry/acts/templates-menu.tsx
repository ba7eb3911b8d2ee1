/*
 * Offers the templates by name under one button and hands the fast text of the chosen one to the
 * caller, who decides what to do with it.
 */
import { Button, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import classes from '../steps.module.css';
import type { Completion } from './code-field.tsx';

/** A menu of the practice's act templates. */
export function TemplatesMenu({
  templates,
  onChoose,
}: {
  templates: readonly Completion[];
  onChoose(text: string): void;
}) {
  const { t } = useTranslation();
  // Without templates there is no button. Hooks must stay above this return, as React needs the
  // same calls at each render.
  if (!templates.length) return null;
  return (
    <Menu position="bottom-end" returnFocus={false}>
      <Menu.Target>
        <Button variant="subtle" size="compact-sm" rightSection={<IconChevronDown size={14} />}>
          {t('invoiceStep1.templates', 'Modèles')}
        </Button>
      </Menu.Target>
      <Menu.Dropdown className={classes.menu}>
        {templates.map(({ label, text }) => (
          <Menu.Item key={`${label} ${text}`} onClick={() => onChoose(text)}>
            {label}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
