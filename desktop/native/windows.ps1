# The Windows side of helper.ts, for the PowerShell 5.1 that Windows brings along. The whole text is handed
# over as one argument: it takes single quotes only.
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName 'System.Windows.Forms', 'System.Drawing', 'System.Runtime.WindowsRuntime'
[Windows.Forms.Application]::EnableVisualStyles()

$utf8 = [Text.UTF8Encoding]::new($false)
$reader = [IO.StreamReader]::new([Console]::OpenStandardInput(), $utf8)
$writer = [IO.StreamWriter]::new([Console]::OpenStandardOutput(), $utf8)
$writer.AutoFlush = $true

# Never shown: it owns the dialogs, which so come up above the browser, and hears of the session's end.
$front = [Windows.Forms.Form]@{ TopMost = $true; ShowInTaskbar = $false }
$null = $front.Handle

# What the event handlers share; they run in scopes of their own.
$state = @{ line = $reader.ReadLineAsync(); dark = $null; icons = $null; tray = $null; taskbar = $null; hand = $null; ending = $false; printing = $null }

function Send($message) { $writer.WriteLine((ConvertTo-Json $message -Compress -Depth 4)) }

function Test-Dark {
  $colours = 'HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize'
  [Microsoft.Win32.Registry]::GetValue($colours, 'SystemUsesLightTheme', 1) -eq 0
}

function Show-FileDialog($dialog, $wanted) {
  if ($wanted.title) { $dialog.Title = $wanted.title }
  $filters = foreach ($filter in $wanted.filters) {
    $filter.name + '|' + (($filter.extensions | ForEach-Object { '*.' + $_ }) -join ';')
  }
  $dialog.Filter = $filters -join '|'
  $dialog.ShowDialog($front) -eq 'OK'
}

$requests = @{
  openFiles = {
    param($wanted)
    $dialog = [Windows.Forms.OpenFileDialog]@{ Multiselect = [bool]$wanted.many }
    if (Show-FileDialog $dialog $wanted) { $dialog.FileNames }
  }
  chooseFolder = {
    param($wanted)
    $dialog = [Windows.Forms.FolderBrowserDialog]@{ Description = [string]$wanted.title }
    if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.SelectedPath }
  }
  saveFile = {
    param($wanted)
    $dialog = [Windows.Forms.SaveFileDialog]@{ FileName = [string]$wanted.name }
    if (Show-FileDialog $dialog $wanted) { $dialog.FileName }
  }

  showMessage = { param($wanted) $null = [Windows.Forms.MessageBox]::Show($front, $wanted.text, $wanted.title) }
  openAddress = { param($wanted) $null = [Diagnostics.Process]::Start($wanted.address) }
  openPath = { param($wanted) $null = [Diagnostics.Process]::Start($wanted.path) }
  showInFolder = {
    param($wanted)
    $quote = [char]34
    $null = [Diagnostics.Process]::Start('explorer.exe', '/select,' + $quote + $wanted.path + $quote)
  }

  removableDrives = {
    foreach ($drive in [IO.DriveInfo]::GetDrives()) {
      if ($drive.DriveType -eq 'Removable' -and $drive.IsReady) { $drive.Name }
    }
  }

  findProgram = {
    param($wanted)
    $name = [IO.Path]::GetFileNameWithoutExtension($wanted.name)
    $found = @(Get-Process -Name $name -ErrorAction SilentlyContinue)
    $shown = $found | Where-Object { $_.MainWindowHandle -ne 0 } | Select-Object -First 1
    $process = if ($shown) { $shown } else { $found | Select-Object -First 1 }
    $focused = $false
    if ($shown -and $wanted.raise) {
      $import = '[DllImport(' + [char]34 + 'user32.dll' + [char]34 + ')] public static extern bool '
      $windows = Add-Type -PassThru -Namespace Vuzo -Name Windows -MemberDefinition (
        $import + 'SetForegroundWindow(IntPtr window);' +
        $import + 'ShowWindow(IntPtr window, int how);' +
        $import + 'IsIconic(IntPtr window);')
      if ($windows::IsIconic($shown.MainWindowHandle)) { $null = $windows::ShowWindow($shown.MainWindowHandle, 9) }
      $focused = $windows::SetForegroundWindow($shown.MainWindowHandle)
    }
    @{ running = $found.Count -gt 0; found = [bool]$shown; focused = $focused; exePath = $process.Path }
  }

  identifyWindows = {
    param($wanted)
    if (-not $state.taskbar) { $state.taskbar = Add-Type -PassThru -TypeDefinition (Get-TaskbarCode) }
    $class = $state.taskbar | Where-Object { $_.Name -eq 'Taskbar' }
    $class::Identify([uint32]$wanted.process, $wanted.identity)
  }

  isDark = { Test-Dark }
  watchTheme = { }
  showTray = {
    param($wanted)
    $size = [Windows.Forms.SystemInformation]::SmallIconSize
    $state.icons = @{}
    foreach ($theme in 'dark', 'light') {
      $bytes = [IO.MemoryStream]::new([Convert]::FromBase64String($wanted.icons.$theme))
      $state.icons[$theme] = [Drawing.Icon]::new($bytes, $size)
    }
    $menu = [Windows.Forms.ContextMenuStrip]::new()
    foreach ($label in $wanted.labels) {
      $entry = $menu.Items.Add($label)
      $entry.add_Click({ param($entry) Send @{ event = 'showTray'; value = $entry.Owner.Items.IndexOf($entry) } })
    }
    if (-not $state.tray) {
      $state.tray = [Windows.Forms.NotifyIcon]::new()
      $state.tray.add_MouseClick({
        param($icon, $click)
        if ($click.Button -eq 'Left') { Send @{ event = 'showTray'; value = 0 } }
      })
    }
    $state.tray.Text = $wanted.title
    $state.tray.ContextMenuStrip = $menu
    Update-Theme
    $state.tray.Visible = $true
  }

  openAtLogin = {
    param($item)
    $place = 'Software\Microsoft\Windows\CurrentVersion\'
    $run = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey($place + 'Run')
    if ($item.wanted) { $run.SetValue($item.name, $item.command) } else { $run.DeleteValue($item.name, $false) }
    # What the user switched off in the task manager stays off: its first byte is odd.
    $choices = 'HKEY_CURRENT_USER\' + $place + 'Explorer\StartupApproved\Run'
    $choice = [Microsoft.Win32.Registry]::GetValue($choices, $item.name, $null)
    $starts = $run.GetValue($item.name) -eq $item.command -and -not ($choice -and $choice[0] % 2)
    $starts -eq $item.wanted
  }

  watchSession = {
    $front.add_FormClosing({
      param($form, $closing)
      if ($closing.CloseReason -ne 'WindowsShutDown') { return }
      $state.ending = $true
      Send @{ event = 'watchSession' }
      # Windows waits five seconds for this answer, and keeps the browser alive meanwhile.
      $patience = [Diagnostics.Stopwatch]::StartNew()
      while ($state.ending -and $patience.ElapsedMilliseconds -lt 4500) {
        Receive-Requests
        Start-Sleep -Milliseconds 20
      }
    })
  }
  endSession = { $state.ending = $false }
  keepAwake = {
    param($wanted)
    $import = '[DllImport(' + [char]34 + 'kernel32.dll' + [char]34 + ')] public static extern uint '
    $power = Add-Type -PassThru -Namespace Vuzo -Name Power -MemberDefinition ($import + 'SetThreadExecutionState(uint state);')
    # ES_CONTINUOUS, with ES_SYSTEM_REQUIRED: it holds while this thread lives. The screen may turn off.
    $wish = if ($wanted.isWanted) { 2147483649 } else { 2147483648 }
    if ($power::SetThreadExecutionState([uint32]$wish) -eq 0) { throw 'Windows refuses to stay awake' }
  }

  listPrinters = {
    $default = [Drawing.Printing.PrinterSettings]::new().PrinterName
    foreach ($name in [Drawing.Printing.PrinterSettings]::InstalledPrinters) {
      @{ name = $name; displayName = $name; isDefault = $name -eq $default }
    }
  }
  print = {
    param($wanted)
    $state.printing = $message.id
    Send-ToPrinter $wanted
  }

  primaryScreen = {
    $screens = @([Windows.Forms.Screen]::AllScreens | Sort-Object DeviceName)
    $place = @($screens | ForEach-Object { $_.Primary }).IndexOf($true)
    $size = (Get-Hand)::ScreenSize()
    $number = if ($screens.Count -gt 1) { $place + 1 }
    @{ left = 0; top = 0; width = $size[0]; height = $size[1]; number = $number }
  }
  pointer = {
    $place = (Get-Hand)::Pointer()
    @{ x = $place[0]; y = $place[1] }
  }
  moveMouse = { param($wanted) (Get-Hand)::Move($wanted.x, $wanted.y) }
  mouseButton = { param($wanted) (Get-Hand)::Button($wanted.button, $wanted.down) }
  scroll = { param($wanted) (Get-Hand)::Scroll($wanted.dx, $wanted.dy) }
  key = { param($wanted) (Get-Hand)::Key($wanted.key, $wanted.down) }
  typeText = { param($wanted) (Get-Hand)::Text($wanted.text) }
  readClipboard = { [Windows.Forms.Clipboard]::GetText() }
  writeClipboard = { param($wanted) [Windows.Forms.Clipboard]::SetText($wanted.text) }
}

# Windows draws PDF pages itself, and its printing takes drawings: no other program is needed.
function Send-ToPrinter($wanted) {
  $job = [Drawing.Printing.PrintDocument]::new()
  $job.PrintController = [Drawing.Printing.StandardPrintController]::new() # without a progress window
  $settings = $job.PrinterSettings
  if ($wanted.printer) { $settings.PrinterName = $wanted.printer }
  if (-not $settings.IsValid) { throw ('There is no printer ' + $settings.PrinterName) }
  # One that makes files asks for a name, however long that takes.
  $printers = 'HKEY_LOCAL_MACHINE\SYSTEM\CurrentControlSet\Control\Print\Printers\'
  $port = [Microsoft.Win32.Registry]::GetValue($printers + $settings.PrinterName, 'Port', $null)
  if ($port -in 'PORTPROMPT:', 'FILE:') { Send @{ id = $state.printing; progress = 'asking' } }
  if ($wanted.copies) { $settings.Copies = $wanted.copies }
  if ($wanted.duplex) {
    $settings.Duplex = @{ simplex = 'Simplex'; longEdge = 'Vertical'; shortEdge = 'Horizontal' }[$wanted.duplex]
  }
  if ($wanted.page) {
    $width, $height = $wanted.page.width, $wanted.page.height | ForEach-Object { [int]($_ / 0.254) }
    $paper = $settings.PaperSizes |
      Where-Object { [Math]::Abs($_.Width - $width) -lt 3 -and [Math]::Abs($_.Height - $height) -lt 3 } |
      Select-Object -First 1
    if (-not $paper) { $paper = [Drawing.Printing.PaperSize]::new('Custom', $width, $height) }
    $job.DefaultPageSettings.PaperSize = $paper
  }
  $dots = $wanted.resolution.horizontal, $wanted.resolution.vertical | Where-Object { $_ }
  if ($dots) {
    $resolution = [Drawing.Printing.PrinterResolution]@{ Kind = 'Custom'; X = @($dots)[0]; Y = @($dots)[-1] }
    $job.DefaultPageSettings.PrinterResolution = $resolution
  }

  $type = [Windows.Data.Pdf.PdfDocument,Windows.Data.Pdf,ContentType=WindowsRuntime]
  $bytes = [IO.MemoryStream]::new([IO.File]::ReadAllBytes($wanted.path))
  $source = [IO.WindowsRuntimeStreamExtensions]::AsRandomAccessStream($bytes)
  $state.pdf = Wait-For ($type::LoadFromStreamAsync($source)) $type
  $state.page = 0
  $job.add_QueryPageSettings({
    param($job, $sheet)
    $size = $state.pdf.GetPage($state.page).Size
    $paper = $sheet.PageSettings.PaperSize
    $sheet.PageSettings.Landscape = ($size.Width -gt $size.Height) -ne ($paper.Width -gt $paper.Height)
  })
  $job.add_PrintPage({
    param($job, $sheet)
    Send @{ id = $state.printing; progress = 'page' }
    $page = $state.pdf.GetPage($state.page)
    $picture = [IO.MemoryStream]::new()
    $target = [IO.WindowsRuntimeStreamExtensions]::AsRandomAccessStream($picture)
    $options = [Windows.Data.Pdf.PdfPageRenderOptions,Windows.Data.Pdf,ContentType=WindowsRuntime]::new()
    # In hundredths of an inch, as the sheet counts. A page larger than the paper is shrunk to it, none is enlarged.
    $width, $height = ($page.Size.Width / 0.96), ($page.Size.Height / 0.96)
    $scale = [Math]::Min($sheet.PageBounds.Width / $width, $sheet.PageBounds.Height / $height)
    if ($scale -gt 0.99) { $scale = 1 } # the same size, but for rounding
    $options.DestinationWidth = [uint32]($width * $scale * 3)
    Wait-For ($page.RenderToStreamAsync($target, $options))
    $picture.Position = 0
    $drawn = [Drawing.Image]::FromStream($picture)
    # True to size from the paper's edge: a drawing counts in hundredths of an inch from the printable area.
    $edge = $sheet.PageSettings
    $place = [Drawing.RectangleF]::new(-$edge.HardMarginX, -$edge.HardMarginY, $width * $scale, $height * $scale)
    $sheet.Graphics.DrawImage($drawn, $place)
    $drawn.Dispose()
    $state.page++
    $sheet.HasMorePages = $state.page -lt $state.pdf.PageCount
  })
  $job.Print()
}

# PowerShell can't await; .NET turns the operation into a task that it can wait for.
function Wait-For($operation, $type) {
  $kind = if ($type) { 'IAsyncOperation`1' } else { 'IAsyncAction' }
  $asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
    $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and $_.GetParameters()[0].ParameterType.Name -eq $kind
  } | Select-Object -First 1
  if ($type) { $asTask = $asTask.MakeGenericMethod($type) }
  $task = $asTask.Invoke($null, @($operation))
  $task.Wait()
  if ($type) { $task.Result }
}

# Only the window's own property store takes the name under which the taskbar groups it. ^ stands for a double quote.
function Get-TaskbarCode {
  $code = '
    using System;
    using System.Runtime.InteropServices;
    [StructLayout(LayoutKind.Sequential, Pack = 4)]
    public struct PropertyKey { public Guid Group; public uint Number; }
    [StructLayout(LayoutKind.Sequential)]
    public struct TextValue { public ushort Type; public ushort A, B, C; public IntPtr Text; public IntPtr Rest; }
    [ComImport, Guid(^886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99^), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
    public interface IPropertyStore {
      void GetCount(out uint count);
      void GetAt(uint index, out PropertyKey key);
      void GetValue(ref PropertyKey key, out TextValue value);
      void SetValue(ref PropertyKey key, ref TextValue value);
      void Commit();
    }
    public static class Taskbar {
      delegate bool Visitor(IntPtr window, IntPtr unused);
      [DllImport(^user32.dll^)] static extern bool EnumWindows(Visitor visitor, IntPtr unused);
      [DllImport(^user32.dll^)] static extern bool IsWindowVisible(IntPtr window);
      [DllImport(^user32.dll^)] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
      [DllImport(^shell32.dll^, PreserveSig = false)]
      static extern void SHGetPropertyStoreForWindow(IntPtr window, ref Guid type, out IPropertyStore store);
      public static void Identify(uint wanted, string identity) {
        EnumWindows((window, unused) => {
          uint process;
          GetWindowThreadProcessId(window, out process);
          if (process == wanted && IsWindowVisible(window)) Name(window, identity);
          return true;
        }, IntPtr.Zero);
      }
      static void Name(IntPtr window, string identity) {
        var type = typeof(IPropertyStore).GUID;
        IPropertyStore store;
        SHGetPropertyStoreForWindow(window, ref type, out store);
        var key = new PropertyKey { Group = new Guid(^9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3^), Number = 5 };
        var value = new TextValue { Type = 31, Text = Marshal.StringToCoTaskMemUni(identity) };
        store.SetValue(ref key, ref value);
        store.Commit();
        Marshal.FreeCoTaskMem(value.Text);
        Marshal.ReleaseComObject(store);
      }
    }'
  $code.Replace([char]94, [char]34)
}

function Get-Hand {
  if (-not $state.hand) {
    $state.hand = Add-Type -PassThru -TypeDefinition (Get-HandCode) | Where-Object { $_.Name -eq 'Hand' }
  }
  $state.hand
}

# Presses the keys of whoever sits here. ^ stands for a double quote.
function Get-HandCode {
  $code = '
    using System;
    using System.Collections.Generic;
    using System.Runtime.InteropServices;
    [StructLayout(LayoutKind.Sequential)]
    public struct MouseInput { public int X, Y; public uint Data, Flags, Time; public IntPtr Extra; }
    [StructLayout(LayoutKind.Sequential)]
    public struct KeyInput { public ushort Code, Unit; public uint Flags, Time; public IntPtr Extra; }
    [StructLayout(LayoutKind.Explicit)]
    public struct AnyInput { [FieldOffset(0)] public MouseInput Mouse; [FieldOffset(0)] public KeyInput Key; }
    [StructLayout(LayoutKind.Sequential)]
    public struct Input { public uint Type; public AnyInput Any; }
    [StructLayout(LayoutKind.Sequential)]
    public struct ScreenPoint { public int X, Y; }
    public static class Hand {
      [DllImport(^user32.dll^)] static extern uint SendInput(uint count, Input[] inputs, int size);
      [DllImport(^user32.dll^)] static extern bool GetCursorPos(out ScreenPoint point);
      [DllImport(^user32.dll^)] static extern int GetSystemMetrics(int index);
      [DllImport(^user32.dll^)] static extern uint MapVirtualKey(uint key, uint how);
      [DllImport(^user32.dll^)] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);

      static readonly Dictionary<string, Input> held = new Dictionary<string, Input>();

      // In real pixels, whatever the scale of the screen.
      static int[] InPixels(Func<int[]> read) {
        var before = SetThreadDpiAwarenessContext(new IntPtr(-4));
        try { return read(); } finally { SetThreadDpiAwarenessContext(before); }
      }
      public static int[] ScreenSize() {
        return InPixels(() => new[] { GetSystemMetrics(0), GetSystemMetrics(1) });
      }
      public static int[] Pointer() {
        return InPixels(() => { ScreenPoint point; GetCursorPos(out point); return new[] { point.X, point.Y }; });
      }
      public static void Move(int x, int y) {
        var size = ScreenSize();
        // The system counts 65536 steps across the primary screen.
        Func<int, int, int> steps = (place, length) => (int)Math.Ceiling(place * 65536.0 / length);
        Send(OfMouse(0x8001, 0, steps(x, size[0]), steps(y, size[1])));
      }
      public static void Button(int button, bool down) {
        uint pressed = button == 3 ? 8u : button == 2 ? 0x20u : 2u;
        Hold(^button ^ + button, down, OfMouse(pressed, 0, 0, 0), OfMouse(pressed * 2, 0, 0, 0));
      }
      public static void Scroll(double dx, double dy) {
        if (dy != 0) Send(OfMouse(0x800, (int)Math.Round(dy) * -120, 0, 0));
        if (dx != 0) Send(OfMouse(0x1000, (int)Math.Round(dx) * 120, 0, 0));
      }
      public static void Key(int key, bool down) {
        var isExtended = key >= 0x21 && key <= 0x2E || key >= 0x5B && key <= 0x5D || key == 0x6F || key == 0xA3 || key == 0xA5;
        uint flags = isExtended ? 1u : 0u;
        var scan = (ushort)MapVirtualKey((uint)key, 0);
        Hold(^key ^ + key, down, OfKey((ushort)key, scan, flags), OfKey((ushort)key, scan, flags | 2));
      }
      public static void Text(string text) {
        foreach (var unit in text.Replace(^\r\n^, ^\r^).Replace((char)10, (char)13)) {
          var isEnter = unit == 13;
          var code = (ushort)(isEnter ? 13 : 0);
          var sent = isEnter ? (ushort)0 : (ushort)unit;
          uint flags = isEnter ? 0u : 4u;
          Send(OfKey(code, sent, flags), OfKey(code, sent, flags | 2));
        }
      }
      public static void ReleaseAll() {
        foreach (var release in held.Values) Send(release);
        held.Clear();
      }

      static void Hold(string name, bool down, Input press, Input release) {
        if (down) held[name] = release; else held.Remove(name);
        Send(down ? press : release);
      }
      static Input OfMouse(uint flags, int data, int x, int y) {
        var mouse = new MouseInput { X = x, Y = y, Data = unchecked((uint)data), Flags = flags };
        return new Input { Type = 0, Any = new AnyInput { Mouse = mouse } };
      }
      static Input OfKey(ushort code, ushort unit, uint flags) {
        return new Input { Type = 1, Any = new AnyInput { Key = new KeyInput { Code = code, Unit = unit, Flags = flags } } };
      }
      static void Send(params Input[] inputs) {
        if (SendInput((uint)inputs.Length, inputs, Marshal.SizeOf(typeof(Input))) == 0)
          throw new InvalidOperationException(^Windows refuses input to this window^);
      }
    }'
  $code.Replace([char]94, [char]34)
}

function Update-Theme {
  $dark = Test-Dark
  if ($state.tray) { $state.tray.Icon = $state.icons[$(if ($dark) { 'dark' } else { 'light' })] }
  if ($state.dark -ne $dark) { Send @{ event = 'watchTheme'; value = $dark } }
  $state.dark = $dark
}

function Receive-Requests {
  # The pointer's moves follow each other quickly: waiting for the timer would delay each of them.
  while ($state.line.IsCompleted -or ($state.hand -and [Threading.Tasks.Task]::WaitAny([Threading.Tasks.Task[]]@($state.line), 30) -eq 0)) {
    if ($state.line.IsFaulted -or $null -eq $state.line.Result) {
      if ($state.hand) { $state.hand::ReleaseAll() }
      if ($state.tray) { $state.tray.Dispose() }
      [Environment]::Exit(0)
    }
    $message = ConvertFrom-Json $state.line.Result
    $state.line = $reader.ReadLineAsync()
    $reply = @{ id = $message.id }
    try {
      $answers = @(& $requests[$message.name] $message.input)
      if ($message.name -in 'openFiles', 'listPrinters', 'removableDrives') { $reply.answer = $answers }
      else { $reply.answer = $answers[0] }
    } catch {
      $reply.error = $_.Exception.GetBaseException().Message
    }
    Send $reply
  }
}

# Requests wait for a timer, since PowerShell runs on this one thread only; an open dialog lets it go on.
$requestTimer = [Windows.Forms.Timer]@{ Interval = 50 }
$requestTimer.add_Tick({ Receive-Requests })
$requestTimer.Start()
$state.dark = Test-Dark
$themeTimer = [Windows.Forms.Timer]@{ Interval = 1000 }
$themeTimer.add_Tick({ Update-Theme })
$themeTimer.Start()
[Windows.Forms.Application]::Run()
