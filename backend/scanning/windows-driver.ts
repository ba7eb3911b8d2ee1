/*
 * Writes PowerShell scripts for each request, runs them and reads the lines they print. Each
 * script starts with the prelude, which defines the property helpers and finds the scanners.
 * Listing and capabilities answer in JSON through query. A scan prints the path of each page once
 * it is saved, and a line of its own for a fault, so a run that breaks off still yields its
 * finished pages.
 */
import { literal, recordsOf, runPowerShell } from '../core/processes/programs.ts';
import { refuse } from '../core/refusal.ts';
import { capabilitiesOf, linesOf, pagesOf, type ScannerDriver, textOf } from './driver.ts';

/** Scans through Windows Image Acquisition (WIA), driven by PowerShell. */
export const windowsDriver: ScannerDriver = {
  list: async () =>
    recordsOf(
      await query(`@($scanners | ForEach-Object {
  @{ DeviceID = $_.DeviceID; Name = $_.Properties.Item('Name').Value }
}) | ConvertTo-Json -Compress`),
    )
      .map(({ DeviceID, Name }) => ({ deviceId: textOf(DeviceID), name: textOf(Name) }))
      .filter(({ deviceId, name }) => deviceId && name),

  // Each bit stands for one ability: a value of 5 (1 + 4) means feeder and duplex, but no flatbed.
  // An unknown device answers an empty object.
  capabilities: async (deviceId) =>
    capabilitiesOf(
      await query(`$info = $scanners | Where-Object { $_.DeviceID -eq ${literal(deviceId)} } | Select-Object -First 1
if (-not $info) { '{}'; exit 0 }
$bits = Read-Wia $info.Connect() $Capabilities
[ordered]@{ feeder = [bool]($bits -band 1); flatbed = [bool]($bits -band 2); duplex = [bool]($bits -band 4) } |
  ConvertTo-Json -Compress`),
    ),

  async scan(request, folder) {
    // A driver that hangs would block every later scan.
    const outcome = await runPowerShell(scanScript(request, folder), { timeoutMs: 600_000 });
    const lines = linesOf(outcome);
    const fault = lines.find((line) => line.startsWith('SCAN_ERROR:'));
    if (outcome.code !== 0) console.error('[scanner] scan failed:', fault ?? outcome.stderr);
    if (lines.includes('NO SCANNER')) refuse('scanner_no_device');
    // Pages count before faults: a jam or timeout after the third page returns three pages as an
    // incomplete scan. The refusals below apply only when there is none.
    const paths = pagesOf(outcome);
    if (!paths.length && outcome.isTimedOut) refuse('scanner_timeout');
    if (!paths.length) refuse(fault?.includes('feeder empty') ? 'scanner_feeder_empty' : 'scanner_failed');
    return { paths, isComplete: outcome.code === 0 && !fault };
  },
};

const query = (script: string) => runPowerShell(prelude + script, { timeoutMs: 60_000 });

/**
 * Read-Wia answers 0 for a property that is missing or can't be read, which looks like no bit set.
 * Set-Wia swallows its errors, so a setting that the driver rejects doesn't stop the scan.
 */
const prelude = `$Capabilities = 3086; $Status = 3087; $PaperSource = 3088; $PagesPerTransfer = 3096
function Find-Wia($owner, $id) {
  foreach ($property in $owner.Properties) { if ($property.PropertyID -eq $id) { return $property } }
  $owner.Properties.Item("$id")
}
function Read-Wia($owner, $id) { try { [int](Find-Wia $owner $id).Value } catch { 0 } }
function Set-Wia($owner, $id, $value) {
  try { (Find-Wia $owner $id).Value = $value } catch { try { $owner.Properties.Item("$id").Value = $value } catch {} }
}
$scanners = @((New-Object -ComObject WIA.DeviceManager).DeviceInfos | Where-Object { $_.Type -eq 1 })
`;

/**
 * The intent is combined with BEST_QUALITY: Color gives 1 | 0x20000 = 131073.
 */
const modes = { Color: { intent: 1, bits: 24 }, Gray: { intent: 2, bits: 8 }, Text: { intent: 4, bits: 1 } };
const BEST_QUALITY = 0x20000;
const JPEG_QUALITY = 80;
/**
 * A stack of exactly 200 pages ends normally. If the loop asks for one more, the script reports a
 * fault, and the 200 pages come back as incomplete.
 */
const MOST_PAGES = 200;

/**
 * The requested device is put before the list of all scanners and the first is taken, so an empty
 * or unknown id falls back to the first scanner. In duplex, an odd number of pages keeps the loop
 * going without asking the feeder, since the back of the sheet is due. Running out of paper is a
 * normal end once a page was taken, and a fault before that. Text from outside goes through
 * literal, or a quote in it would end the PowerShell string.
 */
const scanScript = (
  { deviceId = '', mode, dpi, threshold, source, feederMode }: Parameters<ScannerDriver['scan']>[0],
  folder: string,
) => `${prelude}
$Folder = ${literal(folder)}
$UseFeeder = $${source === 'feeder'}
$UseDuplex = $UseFeeder -and $${feederMode === 'duplex'}
$UseMultiPage = $UseFeeder -and $${feederMode !== 'single'}
$PaperEmpty = -2145320957

$info = @($scanners | Where-Object { $_.DeviceID -eq ${literal(deviceId)} }) + $scanners | Select-Object -First 1
if (-not $info) { 'NO SCANNER'; exit 2 }

Add-Type -AssemblyName System.Drawing
$encoder = [Drawing.Imaging.ImageCodecInfo]::GetImageEncoders() | Where-Object { $_.MimeType -eq 'image/jpeg' }
$quality = New-Object Drawing.Imaging.EncoderParameters 1
$quality.Param[0] = New-Object Drawing.Imaging.EncoderParameter ([Drawing.Imaging.Encoder]::Quality), ([long]${JPEG_QUALITY})

# Drivers may answer a bitmap whatever was asked for, so each page is encoded again.
function Save-Page($item, $number) {
  Set-Wia $item 6146 ${modes[mode].intent | BEST_QUALITY}
  Set-Wia $item 6147 ${dpi}
  Set-Wia $item 6148 ${dpi}
  ${mode === 'Text' ? `Set-Wia $item 6159 ${threshold}` : ''}
  Set-Wia $item 4104 ${modes[mode].bits}
  $raw = Join-Path $Folder ('page-' + $number + '_in.jpg')
  $page = Join-Path $Folder ('page-' + $number + '.jpg')
  $image = $item.Transfer('{B96B3CAE-0728-11D3-9D7B-0000F81EF32E}')
  $image.SaveFile($raw)
  [void][Runtime.InteropServices.Marshal]::ReleaseComObject($image)
  $bitmap = [Drawing.Image]::FromFile($raw)
  try { $bitmap.Save($page, $encoder, $quality) } finally { $bitmap.Dispose() }
  Remove-Item -LiteralPath $raw
  $page
}

$taken = 0
try {
  $device = $info.Connect()
  $sides = 1
  if ($UseFeeder) {
    $selection = 1
    if ($UseDuplex -and ((Read-Wia $device $Capabilities) -band 4)) { $selection = 5; $sides = 2 }
    Set-Wia $device $PaperSource $selection
    Set-Wia $device $PagesPerTransfer 1
  } else { Set-Wia $device $PaperSource 2 }
  do {
    if ($taken -eq ${MOST_PAGES}) { 'SCAN_ERROR: page limit'; exit 1 }
    Save-Page $device.Items.Item(1) $taken
    $taken++
    # The feeder may be empty while the back of its last sheet is still to be fetched.
  } while ($UseMultiPage -and (($taken % $sides) -or ((Read-Wia $device $Status) -band 1)))
} catch {
  if ($_.Exception.GetBaseException().HResult -ne $PaperEmpty) { 'SCAN_ERROR: ' + $_.Exception.Message; exit 1 }
  if ($taken -eq 0) { 'SCAN_ERROR: feeder empty'; exit 1 }
}
`;
