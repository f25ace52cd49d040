#pragma once

class StringBuffer;

// The hosts and domains by which the documents of some authorities are known, whose systems need signatures made in
// their own way. They are those of the authorities' public namespaces. A row that is empty matches nothing.
struct XmlSigHosts {
    const char* chileTax = "www.sii.cl";
    const char* mexicoTax = "sat.gob.mx";
    const char* colombiaTax = "dian.gov.co";
    const char* colombiaTax2 = "";
    const char* polishFinance = "mf.gov.pl";
    const char* polishFinanceApplications = "";
    const char* polishRegistry = "";
    const char* polishHealthInformation = "csioz.gov.pl";
    const char* polishHealthExtendedSchema = "";
    const char* polishEHealth = "";
    const char* italianHealthRecords = "";

    static XmlSigHosts& table();  // not to be changed while signatures are made or verified
};

bool mentions(const StringBuffer& text, const char* marker);
