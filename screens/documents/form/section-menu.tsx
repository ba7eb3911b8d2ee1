/*
 * Offers a menu that takes the user to a heading of a long form. SectionMenu picks the fields that
 * start a visible section, and JumpMenu finds their headings in the page by the data-section mark.
 * The array of starts is new at each render, so JumpMenu compares its entries, which stay the same
 * while the user types.
 */
import { Button, Menu } from '@mantine/core';
import { shallowEqual } from '@mantine/hooks';
import { IconList } from '@tabler/icons-react';
import { memo, type RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import type { Field, FormState } from '#shared/documents/forms/form-def.ts';

/**
 * With three headings on screen there is no menu, with four there is.
 */
const FEWEST_SECTIONS = 4;

interface Props {
  fields: readonly Field[];
  state: FormState;
  /** Holds the form's fields. */
  within: RefObject<HTMLElement | null>;
}

/** Jumps to a section of a long form. */
export function SectionMenu({ fields, state, within }: Props) {
  // A heading is drawn with its field, so a field hidden by shownIf offers no section.
  const starts = fields.filter(({ heading, shownIf }) => heading && (!shownIf || shownIf(state)));
  return starts.length >= FEWEST_SECTIONS && <JumpMenu {...{ starts, within }} />;
}

/** Memoised, so that typing doesn't redraw it. */
const JumpMenu = memo(
  function JumpMenu({ starts, within }: { starts: Field[] } & Pick<Props, 'within'>) {
    const { t } = useTranslation();
    function jump(name: string) {
      const heading = within.current?.querySelector(`[data-section="${name}"]`);
      // The focus goes first and without scrolling, so that the view ends at the heading and not
      // at the control. A section whose first field has no control is only scrolled to.
      heading?.nextElementSibling?.querySelector<HTMLElement>('[data-field]')?.focus({ preventScroll: true });
      heading?.scrollIntoView();
    }
    return (
      <Menu position="top-start" returnFocus={false}>
        <Menu.Target>
          <Button
            variant="default"
            mr="auto"
            px="xs"
            aria-label={t('recordForms.sections', 'Aller à une section')}
          >
            <IconList size={16} />
          </Button>
        </Menu.Target>
        <Menu.Dropdown mah="60vh" maw="26rem" style={{ overflowY: 'auto' }}>
          {starts.map(({ name, heading }) => (
            <Menu.Item key={name} onClick={() => jump(name)}>
              {t(heading!.key, heading!.french)}
            </Menu.Item>
          ))}
        </Menu.Dropdown>
      </Menu>
    );
  },
  (before, after) => shallowEqual(before.starts, after.starts),
);
