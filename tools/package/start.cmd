@echo off
rem Starts Vuzo in the version that the file "current" names. After an update that file also names the version before,
rem which watches the new one's first start.
setlocal
set "update="
for /f "usebackq tokens=1,2" %%a in ("%~dp0current") do set "version=%%a" & set "earlier=%%b"
if not defined earlier goto start
set "update=--after-update %version%"
set "version=%earlier%"
:start
set "folder=%~dp0versions\%version%"
rem Node.js starts itself again without a console, so that this window closes at once.
"%folder%\node.exe" -e "require('child_process').spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore', windowsHide: true }).unref()" -- --env-file="%folder%\services.env" "%folder%\dist\backend\main.mjs" %update% %*
