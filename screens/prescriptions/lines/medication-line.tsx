import { ActionIcon, Anchor, CloseButton, Combobox, Menu, useCombobox } from '@mantine/core';
import { IconCheck } from '@tabler/icons-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { Found } from '#shared/fuzzy-search.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { DrugEntry } from '#shared/reference/entries.ts';
import { putCaretAtEnd } from '../../ui/forms/kept-caret.ts';
import { VidalMonographModal } from '../check/monograph-dialog.tsx';
import { lacksInstructions } from '../composer/selection.ts';
import type { EditedBlock } from '../composer/store.ts';
import classes from './lines.module.css';
import { PinnedInstructionButton } from './pin-button.tsx';
import { priceText } from './price.ts';
import { renamed, undecided } from './renamed.ts';
import { isTypedName, nothingFound, productOf } from './use-search.ts';

interface Props {
  block: EditedBlock;
  search?(name: string, former?: MedicationBlock): Found<DrugEntry>;
  onChange(block: EditedBlock): void;
  /** Enter in the instructions. */
  onDone(): void;
  /** The line being typed has none: its button empties it. */
  onRemove?(): void;
}

const isPlainEnter = (event: KeyboardEvent) =>
  event.key === 'Enter' &&
  !(event.shiftKey || event.ctrlKey || event.metaKey || event.nativeEvent.isComposing);

/** Keys after which the text is still selected, also when one comes back from another field or window. */
const leavesSelection = /^(Shift|Control|Alt|Meta|Tab|F\d+)$/;

/** A name may take several lines, of which the browser's Home and End only reach the ends of one. */
function goToNameEnd(event: KeyboardEvent<HTMLTextAreaElement>) {
  if ((event.key !== 'Home' && event.key !== 'End') || event.ctrlKey || event.altKey || event.metaKey) return;
  event.preventDefault();
  const { value, selectionStart, selectionEnd, selectionDirection } = event.currentTarget;
  const to = event.key === 'Home' ? 0 : value.length;
  const anchor = selectionDirection === 'backward' ? selectionEnd : selectionStart;
  const from = event.shiftKey ? anchor : to;
  event.currentTarget.setSelectionRange(
    Math.min(from, to),
    Math.max(from, to),
    to < from ? 'backward' : 'forward',
  );
}

/**
 * A medicine and its instructions. Enter takes the highlighted product, which is only highlighted by itself if it is surely
 * the typed one. Otherwise, and after Escape, Enter keeps the name as typed.
 */
export function MedicationLine({ block, search, onChange, onDone, onRemove }: Props) {
  const { t } = useTranslation();
  const name = block.line1 ?? '';
  const [isSearching, setSearching] = useState(false);
  const [isTyping, setTyping] = useState(false);
  const [wasInInstructions, setWasInInstructions] = useState(false);
  const [monograph, setMonograph] = useState<DrugEntry | null>(null);
  const instructions = useRef<HTMLTextAreaElement>(null);
  const isRenamed = useRef(false);
  /** The first key goes on with the selected instructions if it is a blank, a comma or a line break, and replaces them otherwise. */
  const mayGoOn = useRef(false);
  const isProduct = !!(block.medicationId || block.esanteId || block.cnsId);
  const found = useMemo(
    () => (!isProduct && name.trim() && search?.(name, block.former)) || nothingFound,
    [isProduct, search, name, block.former],
  );
  const { items: options, isSure } = isSearching ? found : nothingFound;
  // The name goes on paper as it was typed, perhaps without a strength.
  const possible =
    block.aiAlternatives ??
    found.items
      .slice(0, found.sure)
      .filter((drug) => !isTypedName(drug))
      .map(productOf);
  const isOpen = options.length > 0;
  const list = useCombobox({
    opened: isOpen,
    onOpenedChange: (opened) => opened || setSearching(false),
  });
  useEffect(() => {
    if (isOpen && isSure) list.selectFirstOption();
    else list.resetSelectedOption();
  }, [options]);
  // A name of several lines would push them out of the box.
  useEffect(() => {
    if (isSearching) instructions.current?.scrollIntoView({ block: 'nearest' });
  }, [isSearching, name]);
  // Typing goes on at the end of what was already there.
  useEffect(() => {
    putCaretAtEnd(list.targetRef.current as HTMLTextAreaElement | null);
    putCaretAtEnd(instructions.current);
  }, []);
  const proposed = block.isProposed ? block.line2 : '';
  useLayoutEffect(() => {
    if (proposed && document.activeElement === instructions.current) selectInstructions();
  }, [proposed]);

  /** The former dose shows then, which would move the button that is being clicked. */
  function stopTyping() {
    if (document.querySelector(':active'))
      addEventListener('pointerup', () => setTimeout(() => setTyping(false)), { once: true });
    else setTyping(false);
  }

  function selectInstructions() {
    instructions.current?.select();
    mayGoOn.current = true;
  }

  function rename(product: MedicationBlock) {
    isRenamed.current = true;
    onChange(renamed(block, product));
  }

  function goToInstructions(change?: () => void) {
    flushSync(() => {
      setSearching(false);
      change?.();
    });
    putCaretAtEnd(instructions.current);
    instructions.current?.focus();
  }
  const choose = (drug: DrugEntry) => goToInstructions(() => rename(productOf(drug)));
  function empty() {
    setSearching(false);
    onChange({});
    list.targetRef.current?.focus();
  }
  function onNameKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    goToNameEnd(event);
    if (!isPlainEnter(event)) return;
    event.preventDefault();
    if (list.getSelectedOptionIndex() >= 0 && isOpen) return;
    // Enter can be quicker than the list's first highlight.
    if (isSure) choose(options[0]!);
    else if (name.trim()) goToInstructions();
  }

  const isEmpty = !name && !block.line2;
  /** F8 leads there. */
  const next = onRemove ? undefined : lacksInstructions(block) ? 'instructions' : 'name';
  const nameLabel = t('chronicTreatmentList.medicationName', 'Médicament');
  const addLabel = t('newDrugCombobox.placeholder', 'Ajouter un médicament');
  const instructionsLabel = t('chronicTreatmentList.instructions', 'Posologie');
  // While the name is typed, several lines of it would move the list.
  const former = isTyping ? undefined : undecided(block);
  const setInstructions = (line2: string) => {
    const { isProposed: _, former: __, ...line } = block;
    onChange({ ...line, line2 });
  };
  return (
    <Combobox
      store={list}
      position="bottom-start"
      width="min(36rem, 90vw)"
      shadow="md"
      keepMounted={false}
      preventPositionChangeWhenVisible={false}
      onOptionSubmit={(index) => choose(options[Number(index)]!)}
    >
      {/* The list leaves the instructions in sight. */}
      <Combobox.DropdownTarget>
        <div className={classes.line}>
          <Combobox.EventsTarget withExpandedAttribute>
            <textarea
              rows={1}
              className={classes.name}
              aria-label={onRemove ? nameLabel : addLabel}
              placeholder={onRemove ? nameLabel : addLabel}
              data-composer-focus={next === 'name' ? '' : undefined}
              data-autofocus={onRemove ? undefined : ''}
              value={name}
              onChange={({ currentTarget }) => {
                setSearching(true);
                setTyping(true);
                rename({ line1: currentTarget.value.replace(/\s*\n\s*/g, ' '), medicationId: null });
              }}
              // Enter takes the same product as before somebody left the half-typed name.
              onFocus={() => setSearching(!isProduct && (onRemove ? isRenamed.current : !block.isNamed))}
              onKeyDown={onNameKey}
              onBlur={() => {
                setSearching(false);
                stopTyping();
                // The next medicine that is typed here begins without the instructions of this one.
                if (!name && !onRemove && block.former) onChange({});
              }}
            />
          </Combobox.EventsTarget>
          {(onRemove || !isEmpty) && (
            <textarea
              ref={instructions}
              data-composer-focus={next === 'instructions' ? '' : undefined}
              data-spellcheck-field
              rows={1}
              className={classes.instructions}
              data-demo={onRemove ? undefined : 'instructions'}
              aria-label={instructionsLabel}
              placeholder={
                former
                  ? t('composer.formerInstructions', 'Avant, {{name}} : {{instructions}} (→ garder)', {
                      name: former.line1,
                      instructions: former.line2,
                    })
                  : instructionsLabel
              }
              value={block.line2 ?? ''}
              onChange={({ currentTarget }) => setInstructions(currentTarget.value)}
              // A click only sets the cursor.
              onMouseDown={() => {
                isRenamed.current = false;
                mayGoOn.current = false;
              }}
              onFocus={({ currentTarget }) => {
                setWasInInstructions(true);
                if (!onRemove && !block.isNamed && name.trim()) onChange({ ...block, isNamed: true });
                // Who corrects the name in mid-sentence goes on with the sentence.
                if (isRenamed.current && !onRemove && /\s$/.test(currentTarget.value))
                  putCaretAtEnd(currentTarget);
                else if (isRenamed.current) selectInstructions();
                isRenamed.current = false;
              }}
              onKeyDown={(event) => {
                if (mayGoOn.current && /^([ ,]|Enter)$/.test(event.key)) putCaretAtEnd(event.currentTarget);
                if (!leavesSelection.test(event.key)) mayGoOn.current = false;
                if (former && event.key === 'ArrowRight') setInstructions(former.line2 ?? '');
                if (!isPlainEnter(event)) return;
                event.preventDefault();
                onDone();
              }}
            />
          )}
          {possible.some(({ line1 }) => line1 !== name) && (
            <Alternatives
              name={name}
              products={possible}
              // Typed instructions stay with any of them, proposed ones only with their product.
              onPick={(product) =>
                goToInstructions(() => (proposed ? rename(product) : onChange({ ...block, ...product })))
              }
            />
          )}
          {wasInInstructions && block.medicationId && (
            <PinnedInstructionButton
              key={block.medicationId}
              medicationId={block.medicationId}
              drugName={name}
              instructions={block.line2 ?? ''}
            />
          )}
          {(onRemove || !isEmpty) && (
            <CloseButton
              size="sm"
              style={{ gridArea: '1 / 2' }}
              aria-label={t('consultationIcd10.removeLine', 'Retirer cette ligne')}
              onClick={onRemove ?? empty}
            />
          )}
          {monograph?.vmp_id && (
            <VidalMonographModal
              vmpId={monograph.vmp_id}
              drugName={monograph.full_name}
              onClose={() => setMonograph(null)}
            />
          )}
        </div>
      </Combobox.DropdownTarget>
      <Combobox.Dropdown>
        <Combobox.Options mah="16rem" style={{ overflowY: 'auto' }}>
          {options.map((drug, index) => (
            <Combobox.Option key={drug.medication_id} value={String(index)} className={classes.option}>
              <span>
                {drug.full_name}
                {priceText(drug) && <span data-demo="medicine-price"> ({priceText(drug)})</span>}
              </span>
              {drug.vmp_id && (
                <ActionIcon
                  size="xs"
                  variant="default"
                  title="Vidal"
                  tabIndex={-1}
                  onClick={(event) => {
                    event.stopPropagation();
                    setMonograph(drug);
                  }}
                >
                  V
                </ActionIcon>
              )}
            </Combobox.Option>
          ))}
        </Combobox.Options>
      </Combobox.Dropdown>
    </Combobox>
  );
}

/** The products that a dictated or typed medicine can be. */
function Alternatives({
  name,
  products,
  onPick,
}: {
  name: string;
  products: readonly MedicationBlock[];
  onPick(product: MedicationBlock): void;
}) {
  const { t } = useTranslation();
  return (
    <Menu position="bottom-start">
      <Menu.Target>
        <Anchor component="button" type="button" size="xs" className={classes.alternatives}>
          {t('aiDictation.composer.products', {
            count: products.length,
            defaultValue_one: '{{count}} produit possible',
            defaultValue_other: '{{count}} produits possibles',
          })}
        </Anchor>
      </Menu.Target>
      <Menu.Dropdown mah="16rem" style={{ overflowY: 'auto' }}>
        {products.map((product) => (
          <Menu.Item
            key={product.line1}
            rightSection={product.line1 === name && <IconCheck size={14} />}
            onClick={() => onPick(product)}
          >
            {product.line1}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
