/*
 * Shows a Tiptap editor in a Mantine input frame and keeps its HTML in step with the parent. Text
 * comes in through `content`, and each edit goes out through `setResult`, usually to return as the
 * next `content`. An effect compares the two, so that only a text from elsewhere replaces what the
 * editor holds. The toolbar depends on the extension list: a control works only if the extension
 * for its mark or node is configured there.
 */
import { Input } from '@mantine/core';
import { RichTextEditor } from '@mantine/tiptap';
import '@mantine/tiptap/styles.css';
import Highlight from '@tiptap/extension-highlight';
import TextAlign from '@tiptap/extension-text-align';
import { useEditor } from '@tiptap/react';
import StarterKit from '@tiptap/starter-kit';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';

interface Props {
  label: string;
  description?: string;
  /** HTML. A new text replaces what the editor holds, unless it is empty or the user is typing. */
  content?: string;
  /** Called at each change with the editor's HTML, or "" once it is emptied. Print it through `richText`. */
  setResult(html: string): void;
  /**
   * Applies to the text area alone, without the toolbar. A longer text scrolls inside it.
   */
  height: number | string;
}

/** Only what `richText` lets through, so that the page prints what the field shows. */
const extensions = [
  StarterKit.configure({
    link: false,
    codeBlock: false,
    trailingNode: false,
    heading: { levels: [1, 2, 3, 4] },
  }),
  Highlight,
  TextAlign.configure({ types: ['heading', 'paragraph'] }),
];

/** A text with paragraphs, lists and emphasis. The editor is heavy: import it only from a page that loads on demand. */
export function RichTextField({ label, description, content = '', setResult, height }: Props) {
  const labels = useControlLabels();
  // `content` only fills the editor when it is created; later values go through the effect below.
  // The rerender on each transaction lets the toolbar show which formats apply at the caret, even
  // when only the selection has moved.
  const editor = useEditor({
    extensions,
    content,
    shouldRerenderOnTransaction: true,
    editorProps: {
      attributes: {
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
        'data-spellcheck-field': 'true',
      },
    },
    // An emptied editor still holds a paragraph, so its HTML would be "<p></p>" and look like a
    // text to a parent that tests for "".
    onUpdate: ({ editor }) => setResult(editor.isEmpty ? '' : editor.getHTML()),
  });
  // After an edit the parent passes back the HTML it has just got. That equals the editor's own,
  // so nothing is set and the caret stays. `emitUpdate: false` keeps a text that comes from the
  // parent from being reported to it as an edit.
  useEffect(() => {
    if (content && !editor.isFocused && content !== editor.getHTML())
      editor.commands.setContent(content, { emitUpdate: false });
  }, [editor, content]);
  // The label is a `div` because a `label` element can't be tied to an editable `div`;
  // `aria-label` above names the editor instead. A click in the frame focuses the editor, unless
  // it has the focus already.
  return (
    <Input.Wrapper label={label} labelElement="div" description={description}>
      <RichTextEditor
        editor={editor}
        variant="subtle"
        labels={labels}
        mt={description && 'xs'}
        onClick={() => editor.isFocused || editor.commands.focus()}
      >
        <RichTextEditor.Toolbar>
          <RichTextEditor.ControlsGroup>
            <RichTextEditor.Bold />
            <RichTextEditor.Italic />
            <RichTextEditor.Underline />
            <RichTextEditor.Strikethrough />
            <RichTextEditor.ClearFormatting />
            <RichTextEditor.Highlight />
            <RichTextEditor.Code />
          </RichTextEditor.ControlsGroup>
          <RichTextEditor.ControlsGroup>
            <RichTextEditor.H1 />
            <RichTextEditor.H2 />
            <RichTextEditor.H3 />
            <RichTextEditor.H4 />
          </RichTextEditor.ControlsGroup>
          <RichTextEditor.ControlsGroup>
            <RichTextEditor.Blockquote />
            <RichTextEditor.Hr />
            <RichTextEditor.BulletList />
            <RichTextEditor.OrderedList />
          </RichTextEditor.ControlsGroup>
          <RichTextEditor.ControlsGroup>
            <RichTextEditor.AlignLeft />
            <RichTextEditor.AlignCenter />
            <RichTextEditor.AlignRight />
          </RichTextEditor.ControlsGroup>
        </RichTextEditor.Toolbar>
        <RichTextEditor.Content h={height} style={{ overflowY: 'auto', cursor: 'text' }} />
      </RichTextEditor>
    </Input.Wrapper>
  );
}

function useControlLabels() {
  const { t } = useTranslation();
  // One translation serves the four levels: `heading(2)` gives "Titre 2" with the French default.
  const heading = (level: number) => t('richText.heading', 'Titre {{level}}', { level });
  return {
    boldControlLabel: t('richText.bold', 'Gras'),
    italicControlLabel: t('richText.italic', 'Italique'),
    underlineControlLabel: t('richText.underline', 'Souligné'),
    strikeControlLabel: t('richText.strike', 'Barré'),
    clearFormattingControlLabel: t('richText.clear', 'Effacer la mise en forme'),
    highlightControlLabel: t('richText.highlight', 'Surligné'),
    codeControlLabel: t('richText.code', 'Chasse fixe'),
    h1ControlLabel: heading(1),
    h2ControlLabel: heading(2),
    h3ControlLabel: heading(3),
    h4ControlLabel: heading(4),
    blockquoteControlLabel: t('richText.quote', 'Citation'),
    hrControlLabel: t('richText.rule', 'Trait horizontal'),
    bulletListControlLabel: t('richText.bullets', 'Liste à puces'),
    orderedListControlLabel: t('richText.numbers', 'Liste numérotée'),
    alignLeftControlLabel: t('richText.left', 'Aligner à gauche'),
    alignCenterControlLabel: t('richText.center', 'Centrer'),
    alignRightControlLabel: t('richText.right', 'Aligner à droite'),
  };
}
