' Puts a shortcut on the desktop of Windows. This folder lies beside the program's executable there.
' Arguments: program, name, its arguments, description, working folder, icon.
Set given = WScript.Arguments
Set system = CreateObject("WScript.Shell")
Set shortcut = system.CreateShortcut(system.SpecialFolders("Desktop") & "\" & given(1) & ".lnk")
shortcut.TargetPath = given(0)
shortcut.Arguments = given(2)
shortcut.Description = given(3)
shortcut.WorkingDirectory = given(4)
shortcut.IconLocation = given(5)
shortcut.Save
