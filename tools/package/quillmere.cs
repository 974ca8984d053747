// The program that users double-click on Windows. It starts the installed version without a console window.
// It is compiled while the application is packaged, by the compiler that is part of Windows, which supports
// only C# 5.
using System;
using System.Diagnostics;
using System.IO;
using System.Reflection;
using System.Windows.Forms;

[assembly: AssemblyTitle("Quillmere")]

static class Quillmere
{
    static int Main()
    {
        try
        {
            string here = AppDomain.CurrentDomain.BaseDirectory;
            string version = File.ReadAllText(Path.Combine(here, "current")).Trim();
            string folder = Path.Combine(here, "versions", version);
            string script = Path.Combine(folder, "main", "packaged.js");
            ProcessStartInfo start = new ProcessStartInfo(Path.Combine(folder, "node.exe"), "\"" + script + "\"");
            start.UseShellExecute = false;
            start.CreateNoWindow = true;
            Process.Start(start);
            return 0;
        }
        catch (Exception error)
        {
            MessageBox.Show(error.Message, "Quillmere", MessageBoxButtons.OK, MessageBoxIcon.Error);
            return 1;
        }
    }
}
