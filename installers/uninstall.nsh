# The uninstaller has the app take itself out of Live while its files are still there. An update runs
# the old version's uninstaller too, and must leave Live as it is.
!macro customUnInit
  ${ifNot} ${isUpdated}
    ExecWait '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" --remove-from-live'
  ${endIf}
!macroend
