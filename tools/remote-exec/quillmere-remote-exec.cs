// Starts the client of `quillmere-remote-exec` and passes the command line on unchanged. A script for cmd.exe
// would interpret each %, ^ and quote a second time.
using System;
using System.Diagnostics;

static class RemoteExec
{
    static int Main()
    {
        string line = Environment.CommandLine;
        int end = line.StartsWith("\"") ? line.IndexOf('"', 1) + 1 : line.IndexOf(' ');
        string arguments = end > 0 ? line.Substring(end) : "";
        string node = Environment.GetEnvironmentVariable("QUILLMERE_REMOTE_EXEC_NODE");
        string script = Environment.GetEnvironmentVariable("QUILLMERE_REMOTE_EXEC_CLIENT");
        ProcessStartInfo start = new ProcessStartInfo(node, "\"" + script + "\" " + arguments);
        start.UseShellExecute = false;
        start.EnvironmentVariables["QUILLMERE_REMOTE_EXEC_LINE"] = arguments;
        using (Process client = Process.Start(start))
        {
            client.WaitForExit();
            return client.ExitCode;
        }
    }
}
