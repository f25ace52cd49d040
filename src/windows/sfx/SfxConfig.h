#pragma once

class ClsXml;
class StringBuffer;
class XString;

// What a self-extracting program is told to do: a flat XML document with an element for each key. It has no lock. When
// memory is short it reads as empty and takes nothing.
class SfxConfig {
  public:
    // Texts
    static constexpr char kMainTitle[] = "MainTitle", kMainCaption[] = "MainCaption", kIconFile[] = "IconFile",
                          kUnzipDir[] = "UnzipDir", kDefaultDir[] = "DefaultDir", kSetupExe[] = "SetupExe",
                          kSetupExeArgs[] = "SetupExeArgs", kVersionCreatedBy[] = "VersionCreatedBy";
    // Switches
    static constexpr char kAutoTemp[] = "AutoTemp", kDeleteAfterSetup[] = "DeleteAfterSetup", kShowFin[] = "ShowFin",
                          kShowMain[] = "ShowMain", kShowProgress[] = "ShowProgress", kWaitForSetup[] = "WaitForSetup";
    // Only for the record: the archive's header decides.
    static constexpr char kEncryption[] = "Encryption", kKeyLength[] = "KeyLength";
    // The archive's argument that carries the document.
    static constexpr char kArgument[] = "xmlConfig";

    SfxConfig();
    ~SfxConfig();
    SfxConfig(const SfxConfig&) = delete;
    SfxConfig& operator=(const SfxConfig&) = delete;

    // A key is a tag path. One that is new comes last.
    void setParam(const char* key, const char* value);
    void setNumber(const char* key, int value);
    bool getParam(const char* key, XString& out) const;  // replaces out; false when the key is absent
    bool isOn(const char* key) const;

    void getXml(XString& out) const;
    void getXmlForLog(StringBuffer& out) const;  // without the declaration
    // A document, or the path of one. What can't be parsed changes nothing.
    bool loadXml(const XString& textOrPath);

  private:
    ClsXml* m_xml;  // owned
};
