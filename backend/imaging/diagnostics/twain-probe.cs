// Asks a TWAIN data source manager for its sources. PowerShell compiles it with the C# 5 that Windows brings along.
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;

public static class TwainProbe
{
    const uint DG_CONTROL = 1;
    const ushort DAT_STATUS = 1, DAT_IDENTITY = 3, DAT_PARENT = 4;
    const ushort MSG_GET = 1, MSG_GETFIRST = 4, MSG_GETNEXT = 5, MSG_OPENDSM = 0x0301, MSG_CLOSEDSM = 0x0302;
    const ushort TWRC_SUCCESS = 0, TWRC_ENDOFLIST = 7;
    const int MOST_SOURCES = 64;

    [StructLayout(LayoutKind.Sequential, Pack = 2, CharSet = CharSet.Ansi)]
    struct TW_VERSION
    {
        public ushort MajorNum, MinorNum, Language, Country;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 34)] public string Info;
    }

    [StructLayout(LayoutKind.Sequential, Pack = 2, CharSet = CharSet.Ansi)]
    struct TW_IDENTITY
    {
        public uint Id;
        public TW_VERSION Version;
        public ushort ProtocolMajor, ProtocolMinor;
        public uint SupportedGroups;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 34)] public string Manufacturer;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 34)] public string ProductFamily;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 34)] public string ProductName;
    }

    [StructLayout(LayoutKind.Sequential, Pack = 2)]
    struct TW_STATUS
    {
        public ushort ConditionCode, Data;
    }

    [DllImport("__DSMDLL__", EntryPoint = "DSM_Entry", CallingConvention = CallingConvention.StdCall)]
    static extern ushort CallParent(
        ref TW_IDENTITY origin, IntPtr source, uint group, ushort type, ushort message, ref IntPtr window);

    [DllImport("__DSMDLL__", EntryPoint = "DSM_Entry", CallingConvention = CallingConvention.StdCall)]
    static extern ushort CallIdentity(
        ref TW_IDENTITY origin, IntPtr source, uint group, ushort type, ushort message, ref TW_IDENTITY found);

    [DllImport("__DSMDLL__", EntryPoint = "DSM_Entry", CallingConvention = CallingConvention.StdCall)]
    static extern ushort CallStatus(
        ref TW_IDENTITY origin, IntPtr source, uint group, ushort type, ushort message, ref TW_STATUS status);

    public static string Run(IntPtr window)
    {
        TW_IDENTITY self = new TW_IDENTITY();
        self.Version.MajorNum = 1;
        self.Version.Language = 13;
        self.Version.Country = 1;
        self.Version.Info = "ZUV diagnostics";
        self.ProtocolMajor = 1;
        self.ProtocolMinor = 9;
        self.SupportedGroups = 3;
        self.Manufacturer = "Kestra Dolvan Solutions";
        self.ProductFamily = "ZUV";
        self.ProductName = "ZUV X-ray diagnostics";

        ushort code = CallParent(ref self, IntPtr.Zero, DG_CONTROL, DAT_PARENT, MSG_OPENDSM, ref window);
        if (code != TWRC_SUCCESS)
            return "OPENDSM_FAILED rc=" + code + Condition(ref self) + " hwnd=" + window.ToInt64();
        try
        {
            return Sources(ref self);
        }
        finally
        {
            CallParent(ref self, IntPtr.Zero, DG_CONTROL, DAT_PARENT, MSG_CLOSEDSM, ref window);
        }
    }

    static string Sources(ref TW_IDENTITY self)
    {
        TW_IDENTITY found = new TW_IDENTITY();
        ushort code = CallIdentity(ref self, IntPtr.Zero, DG_CONTROL, DAT_IDENTITY, MSG_GETFIRST, ref found);
        if (code != TWRC_SUCCESS && code != TWRC_ENDOFLIST)
            return "GETFIRST_FAILED rc=" + code + Condition(ref self);
        List<string> lines = new List<string>();
        while (code == TWRC_SUCCESS && lines.Count < MOST_SOURCES)
        {
            string version = found.Version.MajorNum + "." + found.Version.MinorNum;
            lines.Add(string.Join("\t", new string[] {
                found.ProductName, found.Manufacturer, found.ProductFamily, version, found.SupportedGroups.ToString()
            }));
            code = CallIdentity(ref self, IntPtr.Zero, DG_CONTROL, DAT_IDENTITY, MSG_GETNEXT, ref found);
        }
        return lines.Count == 0 ? "NO_SOURCES" : string.Join("\n", lines);
    }

    static string Condition(ref TW_IDENTITY self)
    {
        TW_STATUS status = new TW_STATUS();
        ushort code = CallStatus(ref self, IntPtr.Zero, DG_CONTROL, DAT_STATUS, MSG_GET, ref status);
        return code == TWRC_SUCCESS ? " cc=" + status.ConditionCode : "";
    }
}
