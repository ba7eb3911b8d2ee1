/*
 * Lets the user choose a picture of a stamp and signature, crop it, set its printed width and
 * store it. A chosen file becomes `source`, which opens the cropper; the cropped picture then
 * joins the unsaved edits together with a copy whose near-white pixels are transparent. The form's
 * changes are stored only by `submit`, which sends the stored values overlaid with the edits. The
 * switch for invoices is separate: it has its own query and action, and saves as soon as it is
 * flipped.
 */
import 'react-image-crop/dist/ReactCrop.css';
import { Button, Checkbox, FileButton, Group, NumberInput, Switch, Text } from '@mantine/core';
import { IconUpload } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import ReactCrop, { type PercentCrop } from 'react-image-crop';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { imageSources } from '../extension-points.ts';
import { cropImage, loadImage, removeWhiteBackground } from './signature-image.ts';

type Settings = AnswerOf<'get-document-signature'>;

/**
 * In millimetres. It is the placeholder of an empty width field and also the width that is then
 * saved.
 */
const DEFAULT_WIDTH = 40;
/** Shows which parts are transparent. It stands for paper, so it is light in every scheme. */
const checkered = 'repeating-conic-gradient(#e4e4e4 0 25%, #fff 0 50%) 0 0 / 16px 16px';

/**
 * The invoices section stands outside `Answered`, so it doesn't wait for the signature settings.
 * The form stands inside, so it can rely on `stored` being there.
 */
export function DocumentSignaturePage() {
  const stored = useAnswer('get-document-signature', {});
  return (
    <SettingsPage>
      <Answered by={stored}>
        {(settings) => <SignatureForm stored={settings} refetch={stored.refetch} />}
      </Answered>
      <OnInvoices />
    </SettingsPage>
  );
}

function SignatureForm({ stored, refetch }: { stored: Settings; refetch(): Promise<unknown> }) {
  const { t } = useTranslation();
  // Null means that nothing was changed, which is what `useUnsaved` goes by. Only changed fields
  // are held: with a stored width of 40 and edits of { widthMm: 55 }, `values` has 55 and the
  // other fields as stored.
  const [edits, setEdits] = useState<Partial<Settings> | null>(null);
  const values = { ...stored, ...edits };
  // Merges into the latest edits, not those of the render that created it. `take` calls this after
  // an await, and a width typed in the meantime would otherwise be lost.
  const change = (changes: Partial<Settings>) => setEdits((now) => ({ ...now, ...changes }));
  // The picture being cropped. While it is set, the preview and the remove button are hidden and
  // saving is disabled.
  const [source, setSource] = useState<Source | null>(null);
  const [isUnreadable, setUnreadable] = useState(false);
  // An object URL keeps its file in memory until it is revoked. The cleanup runs when `source` is
  // replaced or cleared and when the form unmounts, so the cropper can use the URL for as long as
  // it is shown.
  useEffect(() => () => URL.revokeObjectURL(source?.image.src ?? ''), [source]);
  useUnsaved(edits !== null);
  const save = useAction('save-document-signature', {
    done: t('documentSignature.saved', 'Le réglage est enregistré.'),
    // The edits are dropped only after the new stored values have arrived. In the other order, the
    // form would briefly show the old ones.
    onSuccess: () => refetch().then(() => setEdits(null)),
  });
  // `changes` come last and win, which lets the remove button save nulls without going through the
  // edits; other unsaved edits are saved along with them. A cleared width field gives Number('') =
  // 0, so `||` is needed where `??` would let the 0 through.
  const submit = (changes?: Partial<Settings>) =>
    save.mutate({ ...values, widthMm: values.widthMm || DEFAULT_WIDTH, ...changes });

  // Serves both the file button and the extensions in the slot. An earlier error is cleared first,
  // even when no file was picked.
  const choose = (file: Blob | null) => {
    setUnreadable(false);
    if (!file) return;
    // The type is kept beside the image because `cropImage` needs it to decide between JPEG and
    // PNG.
    loadImage(URL.createObjectURL(file)).then(
      (image) => setSource({ image, type: file.type }),
      () => setUnreadable(true),
    );
  };
  // Both versions are kept, so the checkbox can switch between them without computing anything.
  // The cropper closes only once the transparent one is ready.
  const take = async (image: string) => {
    change({ image, transparentImage: await removeWhiteBackground(image) });
    setSource(null);
  };
  // The transparent version if it is wanted and exists, else the plain picture. Without either, no
  // preview is drawn.
  const shown = (values.removeWhiteBg && values.transparentImage) || values.image;
  return (
    <>
      <Section title={t('documentSignature.image', 'Image')}>
        <Text c="dimmed">
          {t(
            'documentSignature.hint',
            'Apposez votre cachet et signez sur une feuille blanche, puis choisissez son scan ou sa photo.',
          )}
        </Text>
        <Group gap="sm">
          <FileButton accept="image/*" onChange={choose}>
            {(button) => (
              <Button {...button} variant="default" leftSection={<IconUpload size={16} />}>
                {t('documentSignature.upload', 'Choisir une image')}
              </Button>
            )}
          </FileButton>
          <Slots point={imageSources} props={{ onImage: choose }} />
          {values.image && !source && (
            <Button
              variant="subtle"
              color="red"
              disabled={save.isPending}
              onClick={() => submit({ image: null, transparentImage: null })}
            >
              {t('documentSignature.remove', 'Retirer l’image')}
            </Button>
          )}
        </Group>
        {isUnreadable && (
          <Text role="alert" c="var(--mantine-color-error)">
            {t('preview.imageDamaged', 'Cette image est illisible.')}
          </Text>
        )}
        {source && (
          <Cropper key={source.image.src} source={source} onCrop={take} onCancel={() => setSource(null)} />
        )}
        {!source && shown && (
          <img
            src={shown}
            alt={t('documentSignature.preview', 'Aperçu du cachet')}
            width={220}
            style={{ background: checkered }}
          />
        )}
        <Checkbox
          label={t('documentSignature.removeWhiteBg', 'Rendre le fond blanc transparent')}
          checked={values.removeWhiteBg}
          onChange={({ currentTarget }) => change({ removeWhiteBg: currentTarget.checked })}
        />
        <NumberInput
          w="12rem"
          label={t('documentSignature.widthMm', 'Largeur imprimée (mm)')}
          min={10}
          max={120}
          allowDecimal={false}
          hideControls
          placeholder={String(DEFAULT_WIDTH)}
          value={values.widthMm || ''}
          onChange={(width) => change({ widthMm: Number(width) })}
        />
      </Section>
      <MainAction>
        <Button disabled={!values.image || source !== null} loading={save.isPending} onClick={() => submit()}>
          {t('historyColumn.save', 'Enregistrer')}
        </Button>
      </MainAction>
    </>
  );
}

interface Source {
  image: HTMLImageElement;
  type: string;
}

interface CropperProps {
  source: Source;
  /**
   * Receives the cropped picture as a data URL.
   */
  onCrop(image: string): void;
  onCancel(): void;
}

function Cropper({ source, onCrop, onCancel }: CropperProps) {
  const { t } = useTranslation();
  // In percent of the picture, so the selection doesn't depend on the size at which it is
  // displayed. For a picture of 2000 by 1000 pixels, this start value selects 1800 by 900 pixels
  // from the point (100, 50).
  const [crop, setCrop] = useState<PercentCrop>({ unit: '%', x: 5, y: 5, width: 90, height: 90 });
  return (
    <>
      <Text>{t('documentSignature.cropHint', 'Encadrez le cachet et la signature.')}</Text>
      <div>
        <ReactCrop crop={crop} onChange={(_, percent) => setCrop(percent)} style={{ maxHeight: 420 }}>
          <img src={source.image.src} alt="" style={{ background: checkered }} />
        </ReactCrop>
      </div>
      <Group gap="sm">
        <Button
          disabled={!crop.width || !crop.height}
          onClick={() => onCrop(cropImage(source.image, source.type, crop))}
        >
          {t('documentSignature.applyCrop', 'Recadrer')}
        </Button>
        <Button variant="default" onClick={onCancel}>
          {t('ui.cancel', 'Annuler')}
        </Button>
      </Group>
    </>
  );
}

function OnInvoices() {
  const { t } = useTranslation();
  const stored = useAnswer('get-signature-on-invoices', {});
  // While this is pending, the switch shows the value being sent and ignores further changes, so a
  // second save can't start before the first has ended.
  const save = useAction('save-signature-on-invoices', { onSuccess: () => stored.refetch() });
  return (
    <Section title={t('documentSignature.invoices', 'Factures')}>
      <Answered by={stored}>
        {(isOn) => (
          <Switch
            label={t('documentSignature.invoicesAlways', 'Toujours signer les factures')}
            description={t(
              'documentSignature.invoicesAlwaysHint',
              'L’image figure sur chaque facture imprimée ou enregistrée en PDF.',
            )}
            checked={save.isPending ? save.variables.value : isOn}
            onChange={({ currentTarget }) => save.isPending || save.mutate({ value: currentTarget.checked })}
          />
        )}
      </Answered>
    </Section>
  );
}
