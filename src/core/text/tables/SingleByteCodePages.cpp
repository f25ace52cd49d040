// Written by generate.py.
#include "core/text/tables/CodePageRuns.h"

// iconv IBM037
const char16_t codePage37[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ¢.<(+|&éêëèíîïìß!$*);¬-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ~stuvwxyz¡¿ÐÝÞ®^£¥·©§¶¼½¾[]¯¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM437
const char16_t codePage437[] =
    u"\x80\x80" u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM500
const char16_t codePage500[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ[.<(+!&éêëèíîïìß]$*);^-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ~stuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾¬|¯¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv ASMO-708
const char16_t codePage708[] =
    u"\x80\x21" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0"
    u"\xA4\x1" u"¤"
    u"\xAC\x2" u"،\u00AD"
    u"\xBB\x1" u"\u061B"
    u"\xBF\x1" u"\u061F"
    u"\xC1\x1A" u"\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636\u0637\u0638\u0639\u063A"
    u"\xE0\x13" u"\u0640\u0641\u0642\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A\u064B\u064C\u064D\u064E\u064F\u0650\u0651\u0652"
    u"\0"
    u"\0";

// Python cp720
const char16_t codePage720[] =
    u"\x80\x80" u"\x80\x81éâ\x84à\x86çêëèïî\x8D\x8E\x8F\x90\u0651\u0652ô¤\u0640ûù\u0621\u0622\u0623\u0624£\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀\u0636\u0637\u0638\u0639\u063A\u0641µ\u0642\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A≡\u064B\u064C\u064D\u064E\u064F\u0650≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv CP737
const char16_t codePage737[] =
    u"\x80\x80" u"ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩαβγδεζηθικλμνξοπρσςτυφχψ░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀ωάέήϊίόύϋώΆΈΉΊΌΎΏ±≥≤ΪΫ÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv CP775
const char16_t codePage775[] =
    u"\x80\x80" u"ĆüéāäģåćłēŖŗīŹÄÅÉæÆōöĢ¢ŚśÖÜø£Ø×¤ĀĪóŻżź”¦©®¬½¼Ł«»░▒▓│┤ĄČĘĖ╣║╗╝ĮŠ┐"
    u"└┴┬├─┼ŲŪ╚╔╩╦╠═╬Žąčęėįšųūž┘┌█▄▌▐▀ÓßŌŃõÕµńĶķĻļņĒŅ’\u00AD±“¾¶§÷„°∙·¹³²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM850
const char16_t codePage850[] =
    u"\x80\x80" u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM852
const char16_t codePage852[] =
    u"\x80\x80" u"ÇüéâäůćçłëŐőîŹÄĆÉĹĺôöĽľŚśÖÜŤťŁ×čáíóúĄąŽžĘę¬źČş«»░▒▓│┤ÁÂĚŞ╣║╗╝Żż┐"
    u"└┴┬├─┼Ăă╚╔╩╦╠═╬¤đĐĎËďŇÍÎě┘┌█▄ŢŮ▀ÓßÔŃńňŠšŔÚŕŰýÝţ´\u00AD˝˛ˇ˘§÷¸°¨˙űŘř■\u00A0"
    u"\0"
    u"\0";

// iconv IBM855
const char16_t codePage855[] =
    u"\x80\x80" u"ђЂѓЃёЁєЄѕЅіІїЇјЈљЉњЊћЋќЌўЎџЏюЮъЪаАбБцЦдДеЕфФгГ«»░▒▓│┤хХиИ╣║╗╝йЙ┐"
    u"└┴┬├─┼кК╚╔╩╦╠═╬¤лЛмМнНоОп┘┌█▄Пя▀ЯрРсСтТуУжЖвВьЬ№\u00ADыЫзЗшШэЭщЩчЧ§■\u00A0"
    u"\0"
    u"\0";

// iconv IBM857
const char16_t codePage857[] =
    u"\x80\x55" u"ÇüéâäàåçêëèïîıÄÅÉæÆôöòûùİÖÜø£ØŞşáíóúñÑĞğ¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ºªÊËÈ"
    u"\xD6\x11" u"ÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµ"
    u"\xE8\xA" u"×ÚÛÙìÿ¯´\u00AD±"
    u"\xF3\xD" u"¾¶§÷¸°¨·¹³²■\u00A0"
    u"\0"
    u"\0";

// iconv CP858
const char16_t codePage858[] =
    u"\x80\x80" u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈ€ÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM860
const char16_t codePage860[] =
    u"\x80\x80" u"ÇüéâãàÁçêÊèÍÔìÃÂÉÀÈôõòÚùÌÕÜ¢£Ù₧ÓáíóúñÑªº¿Ò¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM861
const char16_t codePage861[] =
    u"\x80\x80" u"ÇüéâäàåçêëèÐðÞÄÅÉæÆôöþûÝýÖÜø£Ø₧ƒáíóúÁÍÓÚ¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM862
const char16_t codePage862[] =
    u"\x80\x80" u"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM863
const char16_t codePage863[] =
    u"\x80\x80" u"ÇüéâÂà¶çêëèïî‗À§ÉÈÊôËÏûù¤ÔÜ¢£ÙÛƒ¦´óú¨¸³¯Î⌐¬½¼¾«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM864, and the percent sign is written
const char16_t codePage864[] =
    u"\x1\x9A" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#$٪&'()*+,-./0123456789:;<=>?@"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~\x7F°"
    u"·∙√▒─│┼┤┬├┴┐┌└┘β∞φ±½¼≈«»\uFEF7\uFEF8"
    u"\x9D\x2" u"\uFEFB\uFEFC"
    u"\xA0\x6" u"\u00A0\u00AD\uFE82£¤\uFE84"
    u"\xA8\x57" u"\uFE8E\uFE8F\uFE95\uFE99،\uFE9D\uFEA1\uFEA5\u0660\u0661\u0662\u0663\u0664\u0665\u0666\u0667\u0668\u0669\uFED1\u061B\uFEB1\uFEB5\uFEB9\u061F¢\uFE80\uFE81\uFE83\uFE85\uFECA\uFE8B\uFE8D\uFE91\uFE93\uFE97\uFE9B\uFE9F\uFEA3\uFEA7\uFEA9\uFEAB\uFEAD\uFEAF\uFEB3\uFEB7\uFEBB\uFEBF\uFEC1\uFEC5\uFECB\uFECF¦¬÷×\uFEC9\u0640\uFED3\uFED7\uFEDB\uFEDF\uFEE3\uFEE7\uFEEB"
    u"\uFEED\uFEEF\uFEF3\uFEBD\uFECC\uFECE\uFECD\uFEE1\uFE7D\u0651\uFEE5\uFEE9\uFEEC\uFEF0\uFEF2\uFED0\uFED5\uFEF5\uFEF6\uFEDD\uFED9\uFEF1■"
    u"\0"
    u"\x25\x1" u"%"
    u"\0";

// iconv IBM865
const char16_t codePage865[] =
    u"\x80\x80" u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø₧ƒáíóúñÑªº¿⌐¬½¼¡«¤░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0"
    u"\0"
    u"\0";

// iconv IBM866
const char16_t codePage866[] =
    u"\x80\x80" u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмноп░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀рстуфхцчшщъыьэюяЁёЄєЇїЎў°∙·√№¤■\u00A0"
    u"\0"
    u"\0";

// iconv IBM869
const char16_t codePage869[] =
    u"\x86\x1" u"Ά"
    u"\x88\xB" u"·¬¦‘’Έ―ΉΊΪΌ"
    u"\x95\x6B" u"ΎΫ©Ώ²³ά£έήίϊΐόύΑΒΓΔΕΖΗ½ΘΙ«»░▒▓│┤ΚΛΜΝ╣║╗╝ΞΟ┐└┴┬├─┼ΠΡ╚╔╩╦╠═╬ΣΤΥΦΧΨ"
    u"Ωαβγ┘┌█▄δε▀ζηθικλμνξοπρσςτ΄\u00AD±υφχ§ψ΅°¨ωϋΰώ■\u00A0"
    u"\0"
    u"\0";

// iconv IBM870, with a dot above at B0
const char16_t codePage870[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäţáăčçć[.<(+!&éęëůíîľĺß]$*);^-/ÂÄ˝ÁĂČÇĆ|,%_>?ˇÉĘËŮÍÎĽĹ`:#@'=\"˘"
    u"abcdefghiśňđýřş°jklmnopqrłńš¸˛¤ą~stuvwxyzŚŇĐÝŘŞ˙ĄżŢŻ§žźŽŹŁŃŠ¨´×{"
    u"ABCDEFGHI\u00ADôöŕóő}JKLMNOPQRĚűüťúě\\÷STUVWXYZďÔÖŔÓŐ0123456789ĎŰÜŤÚ\x9F"
    u"\0"
    u"\0";

// Python cp874
const char16_t codePage874[] =
    u"\x80\x1" u"€"
    u"\x85\x1" u"…"
    u"\x91\x7" u"‘’“”•–—"
    u"\xA0\x3B" u"\u00A0กขฃคฅฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลฦวศษสหฬอฮฯะ\u0E31าำ\u0E34\u0E35\u0E36\u0E37\u0E38\u0E39\u0E3A"
    u"\xDF\x1D" u"฿เแโใไๅๆ\u0E47\u0E48\u0E49\u0E4A\u0E4B\u0E4C\u0E4D\u0E4E๏๐๑๒๓๔๕๖๗๘๙๚๛"
    u"\0"
    u"\0";

// iconv IBM875, with a bar, a no-break space and an ano teleia
const char16_t codePage875[] =
    u"\x1\xDB" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"ΑΒΓΔΕΖΗΘΙ[.<(+!&ΚΛΜΝΞΟΠΡΣ]$*);^-/ΤΥΦΧΨΩΪΫ|,%_>?¨ΆΈΉ\u00A0ΊΌΎΏ`:#@'=\"΅"
    u"abcdefghiαβγδεζ°jklmnopqrηθικλμ´~stuvwxyzνξοπρσ£άέήϊίόύϋώςτυφχψ{"
    u"ABCDEFGHI\u00ADωΐΰ‘―}JKLMNOPQR±½"
    u"\xDD\x4" u"\u0387’¦\\"
    u"\xE2\xA" u"STUVWXYZ²§"
    u"\xEE\xE" u"«¬0123456789³©"
    u"\xFE\x2" u"»\x9F"
    u"\0"
    u"\0";

// Python cp1026
const char16_t codePage1026[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãå{ñÇ.<(+!&éêëèíîïìßĞİ*);^-/ÂÄÀÁÃÅ[Ñş,%_>?øÉÊËÈÍÎÏÌı:ÖŞ'=ÜØ"
    u"abcdefghi«»}`¦±°jklmnopqrªºæ¸Æ¤µöstuvwxyz¡¿]$@®¢£¥·©§¶¼½¾¬|¯¨´×ç"
    u"ABCDEFGHI\u00ADô~òóõğJKLMNOPQR¹û\\ùúÿü÷STUVWXYZ²Ô#ÒÓÕ0123456789³Û\"ÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1047
const char16_t codePage1047[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ¢.<(+|&éêëèíîïìß!$*);^-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ~stuvwxyz¡¿Ð[Þ®¬£¥·©§¶¼½¾Ý¨¯]´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1140
const char16_t codePage1140[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ¢.<(+|&éêëèíîïìß!$*);¬-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ€µ~stuvwxyz¡¿ÐÝÞ®^£¥·©§¶¼½¾[]¯¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1141
const char16_t codePage1141[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0â{àáãåçñÄ.<(+!&éêëèíîïì~Ü$*);^-/Â[ÀÁÃÅÇÑö,%_>?øÉÊËÈÍÎÏÌ`:#§'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ€µßstuvwxyz¡¿ÐÝÞ®¢£¥·©@¶¼½¾¬|¯¨´×ä"
    u"ABCDEFGHI\u00ADô¦òóõüJKLMNOPQR¹û}ùúÿÖ÷STUVWXYZ²Ô\\ÒÓÕ0123456789³Û]ÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1142
const char16_t codePage1142[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáã}çñ#.<(+!&éêëèíîïìß€Å*);^-/ÂÄÀÁÃ$ÇÑø,%_>?¦ÉÊËÈÍÎÏÌ`:ÆØ'=\"@"
    u"abcdefghi«»ðýþ±°jklmnopqrªº{¸[]µüstuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾¬|¯¨´×æ"
    u"ABCDEFGHI\u00ADôöòóõåJKLMNOPQR¹û~ùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1143
const char16_t codePage1143[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0â{àáã}çñ§.<(+!&`êëèíîïìß€Å*);^-/Â#ÀÁÃ$ÇÑö,%_>?ø\\ÊËÈÍÎÏÌé:ÄÖ'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ]µüstuvwxyz¡¿ÐÝÞ®¢£¥·©[¶¼½¾¬|¯¨´×ä"
    u"ABCDEFGHI\u00ADô¦òóõåJKLMNOPQR¹û~ùúÿÉ÷STUVWXYZ²Ô@ÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1144
const char16_t codePage1144[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âä{áãå\\ñ°.<(+!&]êë}íîï~ßé$*);^-/ÂÄÀÁÃÅÇÑò,%_>?øÉÊËÈÍÎÏÌù:£§'=\"Ø"
    u"abcdefghi«»ðýþ±[jklmnopqrªºæ¸Æ€µìstuvwxyz¡¿ÐÝÞ®¢#¥·©@¶¼½¾¬|¯¨´×à"
    u"ABCDEFGHI\u00ADôö¦óõèJKLMNOPQR¹ûü`úÿç÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1145
const char16_t codePage1145[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåç¦[.<(+|&éêëèíîïìß]$*);¬-/ÂÄÀÁÃÅÇ#ñ,%_>?øÉÊËÈÍÎÏÌ`:Ñ@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ€µ¨stuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾^!¯~´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1146
const char16_t codePage1146[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ$.<(+|&éêëèíîïìß!£*);¬-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ€µ¯stuvwxyz¡¿ÐÝÞ®¢[¥·©§¶¼½¾^]~¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xA1\x1" u"‾"
    u"\0";

// iconv IBM1147
const char16_t codePage1147[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âä@áãå\\ñ°.<(+!&{êë}íîïìß§$*);^-/ÂÄÀÁÃÅÇÑù,%_>?øÉÊËÈÍÎÏÌµ:£à'=\"Ø"
    u"abcdefghi«»ðýþ±[jklmnopqrªºæ¸Æ€`¨stuvwxyz¡¿ÐÝÞ®¢#¥·©]¶¼½¾¬|¯~´×é"
    u"ABCDEFGHI\u00ADôöòóõèJKLMNOPQR¹ûü¦úÿç÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1148
const char16_t codePage1148[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ[.<(+!&éêëèíîïìß]$*);^-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ€µ~stuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾¬|¯¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM1149
const char16_t codePage1149[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñÞ.<(+!&éêëèíîïìßÆ$*);Ö-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌð:#Ð'=\"Ø"
    u"abcdefghi«»`ý{±°jklmnopqrªº}¸]€µöstuvwxyz¡¿@Ý[®¢£¥·©§¶¼½¾¬|¯¨\\×þ"
    u"ABCDEFGHI\u00ADô~òóõæJKLMNOPQR¹ûüùúÿ´÷STUVWXYZ²Ô^ÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv CP1250
const char16_t codePage1250[] =
    u"\x80\x1" u"€"
    u"\x82\x1" u"‚"
    u"\x84\x4" u"„…†‡"
    u"\x89\x7" u"‰Š‹ŚŤŽŹ"
    u"\x91\x7" u"‘’“”•–—"
    u"\x99\x67" u"™š›śťžź\u00A0ˇ˘Ł¤Ą¦§¨©Ş«¬\u00AD®Ż°±˛ł´µ¶·¸ąş»Ľ˝ľżŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×Ř"
    u"ŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüýţ˙"
    u"\0"
    u"\0";

// iconv CP1251
const char16_t codePage1251[] =
    u"\x80\x18" u"ЂЃ‚ѓ„…†‡€‰Љ‹ЊЌЋЏђ‘’“”•–—"
    u"\x99\x67" u"™љ›њќћџ\u00A0ЎўЈ¤Ґ¦§Ё©Є«¬\u00AD®Ї°±Ііґµ¶·ё№є»јЅѕїАБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШ"
    u"ЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя"
    u"\0"
    u"\0";

// iconv CP1252
const char16_t codePage1252[] =
    u"\x80\x1" u"€"
    u"\x82\xB" u"‚ƒ„…†‡ˆ‰Š‹Œ"
    u"\x8E\x1" u"Ž"
    u"\x91\xC" u"‘’“”•–—˜™š›œ"
    u"\x9E\x62" u"žŸ\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝ"
    u"Þßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ"
    u"\0"
    u"\0";

// iconv CP1253
const char16_t codePage1253[] =
    u"\x80\x1" u"€"
    u"\x82\x6" u"‚ƒ„…†‡"
    u"\x89\x1" u"‰"
    u"\x8B\x1" u"‹"
    u"\x91\x7" u"‘’“”•–—"
    u"\x99\x1" u"™"
    u"\x9B\x1" u"›"
    u"\xA0\xA" u"\u00A0΅Ά£¤¥¦§¨©"
    u"\xAB\x27" u"«¬\u00AD®―°±²³΄µ¶·ΈΉΊ»Ό½ΎΏΐΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡ"
    u"\xD3\x2C" u"ΣΤΥΦΧΨΩΪΫάέήίΰαβγδεζηθικλμνξοπρςστυφχψωϊϋόύώ"
    u"\0"
    u"\0";

// iconv CP1254
const char16_t codePage1254[] =
    u"\x80\x1" u"€"
    u"\x82\xB" u"‚ƒ„…†‡ˆ‰Š‹Œ"
    u"\x91\xC" u"‘’“”•–—˜™š›œ"
    u"\x9F\x61" u"Ÿ\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏĞÑÒÓÔÕÖ×ØÙÚÛÜİŞ"
    u"ßàáâãäåæçèéêëìíîïğñòóôõö÷øùúûüışÿ"
    u"\0"
    u"\0";

// iconv CP1255
const char16_t codePage1255[] =
    u"\x80\x1" u"€"
    u"\x82\x8" u"‚ƒ„…†‡ˆ‰"
    u"\x8B\x1" u"‹"
    u"\x91\x9" u"‘’“”•–—˜™"
    u"\x9B\x1" u"›"
    u"\xA0\x2A" u"\u00A0¡¢£₪¥¦§¨©×«¬\u00AD®¯°±²³´µ¶·¸¹÷»¼½¾¿\u05B0\u05B1\u05B2\u05B3\u05B4\u05B5\u05B6\u05B7\u05B8\u05B9"
    u"\xCB\xE" u"\u05BB\u05BC\u05BD\u05BE\u05BF\u05C0\u05C1\u05C2\u05C3\u05F0\u05F1\u05F2\u05F3\u05F4"
    u"\xE0\x1B" u"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA"
    u"\xFD\x2" u"\u200E\u200F"
    u"\0"
    u"\xD6C7\x1" u"\uFB1F"
    u"\xE0C7\x2" u"\uFB2E\uFB2F"
    u"\xE0CC\x1" u"\uFB30"
    u"\xE1CC\x1" u"\uFB31"
    u"\xE1CF\x1" u"\uFB4C"
    u"\xE2CC\x1" u"\uFB32"
    u"\xE3CC\x1" u"\uFB33"
    u"\xE4CC\x1" u"\uFB34"
    u"\xE5C9\x1" u"\uFB4B"
    u"\xE5CC\x1" u"\uFB35"
    u"\xE6CC\x1" u"\uFB36"
    u"\xE8CC\x1" u"\uFB38"
    u"\xE9C4\x1" u"\uFB1D"
    u"\xE9CC\x1" u"\uFB39"
    u"\xEACC\x1" u"\uFB3A"
    u"\xEBCC\x1" u"\uFB3B"
    u"\xEBCF\x1" u"\uFB4D"
    u"\xECCC\x1" u"\uFB3C"
    u"\xEECC\x1" u"\uFB3E"
    u"\xF0CC\x1" u"\uFB40"
    u"\xF1CC\x1" u"\uFB41"
    u"\xF3CC\x1" u"\uFB43"
    u"\xF4CC\x1" u"\uFB44"
    u"\xF4CF\x1" u"\uFB4E"
    u"\xF6CC\x1" u"\uFB46"
    u"\xF7CC\x1" u"\uFB47"
    u"\xF8CC\x1" u"\uFB48"
    u"\xF9CC\x1" u"\uFB49"
    u"\xF9D1\x2" u"\uFB2A\uFB2B"
    u"\xFACC\x1" u"\uFB4A"
    u"\0";

// iconv CP1256, and Arabic digits are written as ASCII
const char16_t codePage1256[] =
    u"\x80\x80" u"€\u067E‚ƒ„…†‡ˆ‰\u0679‹Œ\u0686\u0698\u0688\u06AF‘’“”•–—\u06A9™\u0691›œ\u200C\u200D\u06BA\u00A0،¢£¤¥¦§¨©\u06BE«¬\u00AD®¯°±²³´µ¶·¸¹\u061B»¼½¾\u061F"
    u"\u06C1\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636×\u0637\u0638\u0639\u063A\u0640\u0641\u0642\u0643à\u0644â\u0645\u0646\u0647\u0648çèéêë\u0649\u064Aîï\u064B\u064C\u064D\u064Eô\u064F\u0650÷\u0651ù\u0652ûü\u200E\u200F\u06D2"
    u"\0"
    u"\x30\x1" u"\u0660"
    u"\x30\x2" u"۰\u0661"
    u"\x31\x2" u"۱\u0662"
    u"\x32\x2" u"۲\u0663"
    u"\x33\x2" u"۳\u0664"
    u"\x34\x2" u"۴\u0665"
    u"\x35\x2" u"۵\u0666"
    u"\x36\x2" u"۶\u0667"
    u"\x37\x2" u"۷\u0668"
    u"\x38\x2" u"۸\u0669"
    u"\x39\x1" u"۹"
    u"\0";

// iconv CP1257
const char16_t codePage1257[] =
    u"\x80\x1" u"€"
    u"\x82\x1" u"‚"
    u"\x84\x4" u"„…†‡"
    u"\x89\x1" u"‰"
    u"\x8B\x1" u"‹"
    u"\x8D\x3" u"¨ˇ¸"
    u"\x91\x7" u"‘’“”•–—"
    u"\x99\x1" u"™"
    u"\x9B\x1" u"›"
    u"\x9D\x2" u"¯˛"
    u"\xA0\x1" u"\u00A0"
    u"\xA2\x3" u"¢£¤"
    u"\xA6\x5A" u"¦§Ø©Ŗ«¬\u00AD®Æ°±²³´µ¶·ø¹ŗ»¼½¾æĄĮĀĆÄÅĘĒČÉŹĖĢĶĪĻŠŃŅÓŌÕÖ×ŲŁŚŪÜŻŽßąįāćäå"
    u"ęēčéźėģķīļšńņóōõö÷ųłśūüżž˙"
    u"\0"
    u"\0";

// iconv CP1258
const char16_t codePage1258[] =
    u"\x80\x1" u"€"
    u"\x82\x8" u"‚ƒ„…†‡ˆ‰"
    u"\x8B\x2" u"‹Œ"
    u"\x91\x9" u"‘’“”•–—˜™"
    u"\x9B\x2" u"›œ"
    u"\x9F\x61" u"Ÿ\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂĂÄÅÆÇÈÉÊË\u0300ÍÎÏĐÑ\u0309ÓÔƠÖ×ØÙÚÛÜƯ\u0303"
    u"ßàáâăäåæçèéêë\u0301íîïđñ\u0323óôơö÷øùúûüư₫ÿ"
    u"\0"
    u"\xCC\x1" u"\u0340"
    u"\xEC\x1" u"\u0341"
    u"\x41D2\x1" u"Ả"
    u"\x41DE\x1" u"Ã"
    u"\x41F2\x1" u"Ạ"
    u"\x42F2\x1" u"Ḅ"
    u"\x43EC\x1" u"Ć"
    u"\x44F2\x1" u"Ḍ"
    u"\x45D2\x1" u"Ẻ"
    u"\x45DE\x1" u"Ẽ"
    u"\x45F2\x1" u"Ẹ"
    u"\x47EC\x1" u"Ǵ"
    u"\x48F2\x1" u"Ḥ"
    u"\x49CC\x1" u"Ì"
    u"\x49D2\x1" u"Ỉ"
    u"\x49DE\x1" u"Ĩ"
    u"\x49F2\x1" u"Ị"
    u"\x4BEC\x1" u"Ḱ"
    u"\x4BF2\x1" u"Ḳ"
    u"\x4CEC\x1" u"Ĺ"
    u"\x4CF2\x1" u"Ḷ"
    u"\x4DEC\x1" u"Ḿ"
    u"\x4DF2\x1" u"Ṃ"
    u"\x4ECC\x1" u"Ǹ"
    u"\x4EEC\x1" u"Ń"
    u"\x4EF2\x1" u"Ṇ"
    u"\x4FCC\x1" u"Ò"
    u"\x4FD2\x1" u"Ỏ"
    u"\x4FDE\x1" u"Õ"
    u"\x4FF2\x1" u"Ọ"
    u"\x50EC\x1" u"Ṕ"
    u"\x52EC\x1" u"Ŕ"
    u"\x52F2\x1" u"Ṛ"
    u"\x53EC\x1" u"Ś"
    u"\x53F2\x1" u"Ṣ"
    u"\x54F2\x1" u"Ṭ"
    u"\x55D2\x1" u"Ủ"
    u"\x55DE\x1" u"Ũ"
    u"\x55F2\x1" u"Ụ"
    u"\x56DE\x1" u"Ṽ"
    u"\x56F2\x1" u"Ṿ"
    u"\x57CC\x1" u"Ẁ"
    u"\x57EC\x1" u"Ẃ"
    u"\x57F2\x1" u"Ẉ"
    u"\x59CC\x1" u"Ỳ"
    u"\x59D2\x1" u"Ỷ"
    u"\x59DE\x1" u"Ỹ"
    u"\x59EC\x1" u"Ý"
    u"\x59F2\x1" u"Ỵ"
    u"\x5AEC\x1" u"Ź"
    u"\x5AF2\x1" u"Ẓ"
    u"\x61D2\x1" u"ả"
    u"\x61DE\x1" u"ã"
    u"\x61F2\x1" u"ạ"
    u"\x62F2\x1" u"ḅ"
    u"\x63EC\x1" u"ć"
    u"\x64F2\x1" u"ḍ"
    u"\x65D2\x1" u"ẻ"
    u"\x65DE\x1" u"ẽ"
    u"\x65F2\x1" u"ẹ"
    u"\x67EC\x1" u"ǵ"
    u"\x68F2\x1" u"ḥ"
    u"\x69CC\x1" u"ì"
    u"\x69D2\x1" u"ỉ"
    u"\x69DE\x1" u"ĩ"
    u"\x69F2\x1" u"ị"
    u"\x6BEC\x1" u"ḱ"
    u"\x6BF2\x1" u"ḳ"
    u"\x6CEC\x1" u"ĺ"
    u"\x6CF2\x1" u"ḷ"
    u"\x6DEC\x1" u"ḿ"
    u"\x6DF2\x1" u"ṃ"
    u"\x6ECC\x1" u"ǹ"
    u"\x6EEC\x1" u"ń"
    u"\x6EF2\x1" u"ṇ"
    u"\x6FCC\x1" u"ò"
    u"\x6FD2\x1" u"ỏ"
    u"\x6FDE\x1" u"õ"
    u"\x6FF2\x1" u"ọ"
    u"\x70EC\x1" u"ṕ"
    u"\x72EC\x1" u"ŕ"
    u"\x72F2\x1" u"ṛ"
    u"\x73EC\x1" u"ś"
    u"\x73F2\x1" u"ṣ"
    u"\x74F2\x1" u"ṭ"
    u"\x75D2\x1" u"ủ"
    u"\x75DE\x1" u"ũ"
    u"\x75F2\x1" u"ụ"
    u"\x76DE\x1" u"ṽ"
    u"\x76F2\x1" u"ṿ"
    u"\x77CC\x1" u"ẁ"
    u"\x77EC\x1" u"ẃ"
    u"\x77F2\x1" u"ẉ"
    u"\x79CC\x1" u"ỳ"
    u"\x79D2\x1" u"ỷ"
    u"\x79DE\x1" u"ỹ"
    u"\x79EC\x1" u"ý"
    u"\x79F2\x1" u"ỵ"
    u"\x7AEC\x1" u"ź"
    u"\x7AF2\x1" u"ẓ"
    u"\xA8CC\x1" u"῭"
    u"\xA8EC\x1" u"΅"
    u"\xA8EC\x1" u"\u1FEE"
    u"\xC2CC\x1" u"Ầ"
    u"\xC2D2\x1" u"Ẩ"
    u"\xC2DE\x1" u"Ẫ"
    u"\xC2EC\x1" u"Ấ"
    u"\xC2F2\x1" u"Ậ"
    u"\xC3CC\x1" u"Ằ"
    u"\xC3D2\x1" u"Ẳ"
    u"\xC3DE\x1" u"Ẵ"
    u"\xC3EC\x1" u"Ắ"
    u"\xC3F2\x1" u"Ặ"
    u"\xC5EC\x1" u"Ǻ"
    u"\xC6EC\x1" u"Ǽ"
    u"\xC7EC\x1" u"Ḉ"
    u"\xCACC\x1" u"Ề"
    u"\xCAD2\x1" u"Ể"
    u"\xCADE\x1" u"Ễ"
    u"\xCAEC\x1" u"Ế"
    u"\xCAF2\x1" u"Ệ"
    u"\xCFEC\x1" u"Ḯ"
    u"\xD3DE\x1" u"Ṍ"
    u"\xD4CC\x1" u"Ồ"
    u"\xD4D2\x1" u"Ổ"
    u"\xD4DE\x1" u"Ỗ"
    u"\xD4EC\x1" u"Ố"
    u"\xD4F2\x1" u"Ộ"
    u"\xD5CC\x1" u"Ờ"
    u"\xD5D2\x1" u"Ở"
    u"\xD5DE\x1" u"Ỡ"
    u"\xD5EC\x1" u"Ớ"
    u"\xD5F2\x1" u"Ợ"
    u"\xD6DE\x1" u"Ṏ"
    u"\xD8EC\x1" u"Ǿ"
    u"\xDADE\x1" u"Ṹ"
    u"\xDCCC\x1" u"Ǜ"
    u"\xDCEC\x1" u"Ǘ"
    u"\xDDCC\x1" u"Ừ"
    u"\xDDD2\x1" u"Ử"
    u"\xDDDE\x1" u"Ữ"
    u"\xDDEC\x1" u"Ứ"
    u"\xDDF2\x1" u"Ự"
    u"\xE2CC\x1" u"ầ"
    u"\xE2D2\x1" u"ẩ"
    u"\xE2DE\x1" u"ẫ"
    u"\xE2EC\x1" u"ấ"
    u"\xE2F2\x1" u"ậ"
    u"\xE3CC\x1" u"ằ"
    u"\xE3D2\x1" u"ẳ"
    u"\xE3DE\x1" u"ẵ"
    u"\xE3EC\x1" u"ắ"
    u"\xE3F2\x1" u"ặ"
    u"\xE5EC\x1" u"ǻ"
    u"\xE6EC\x1" u"ǽ"
    u"\xE7EC\x1" u"ḉ"
    u"\xEACC\x1" u"ề"
    u"\xEAD2\x1" u"ể"
    u"\xEADE\x1" u"ễ"
    u"\xEAEC\x1" u"ế"
    u"\xEAF2\x1" u"ệ"
    u"\xEFEC\x1" u"ḯ"
    u"\xF3DE\x1" u"ṍ"
    u"\xF4CC\x1" u"ồ"
    u"\xF4D2\x1" u"ổ"
    u"\xF4DE\x1" u"ỗ"
    u"\xF4EC\x1" u"ố"
    u"\xF4F2\x1" u"ộ"
    u"\xF5CC\x1" u"ờ"
    u"\xF5D2\x1" u"ở"
    u"\xF5DE\x1" u"ỡ"
    u"\xF5EC\x1" u"ớ"
    u"\xF5F2\x1" u"ợ"
    u"\xF6DE\x1" u"ṏ"
    u"\xF8EC\x1" u"ǿ"
    u"\xFADE\x1" u"ṹ"
    u"\xFCCC\x1" u"ǜ"
    u"\xFCEC\x1" u"ǘ"
    u"\xFDCC\x1" u"ừ"
    u"\xFDD2\x1" u"ử"
    u"\xFDDE\x1" u"ữ"
    u"\xFDEC\x1" u"ứ"
    u"\xFDF2\x1" u"ự"
    u"\0";

// Python mac_roman
const char16_t codePage10000[] =
    u"\x80\x80" u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
    u"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ"
    u"\0"
    u"\0";

// Python mac_arabic
const char16_t codePage10004[] =
    u"\x80\x20" u"Ä\u00A0ÇÉÑÖÜáàâä\u06BA«çéèêëí…îïñó»ôö÷úùûü"
    u"\xA5\x1" u"٪"
    u"\xAC\x1" u"،"
    u"\xB0\xA" u"\u0660\u0661\u0662\u0663\u0664\u0665\u0666\u0667\u0668\u0669"
    u"\xBB\x1" u"\u061B"
    u"\xBF\x1C" u"\u061F❊\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636\u0637\u0638\u0639\u063A"
    u"\xE0\x1B" u"\u0640\u0641\u0642\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A\u064B\u064C\u064D\u064E\u064F\u0650\u0651\u0652\u067E\u0679\u0686\u06D5\u06A4\u06AF\u0688\u0691"
    u"\xFE\x2" u"\u0698\u06D2"
    u"\xA0\x5" u" !\"#$"
    u"\xA6\x6" u"&'()*+"
    u"\xAD\x3" u"-./"
    u"\xBA\x1" u":"
    u"\xBC\x3" u"<=>"
    u"\xDB\x5" u"[\\]^_"
    u"\xFB\x3" u"{|}"
    u"\0"
    u"\0";

// Perl MacHebrew
const char16_t codePage10005[] =
    u"\x1\x1F" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F"
    u"\x26\x1" u"&"
    u"\x40\x1B" u"@ABCDEFGHIJKLMNOPQRSTUVWXYZ"
    u"\x5C\x1" u"\\"
    u"\x5E\x1D" u"^_`abcdefghijklmnopqrstuvwxyz"
    u"\x7E\x1" u"~"
    u"\x80\x1" u"Ä"
    u"\x82\x3E" u"ÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü !\"#$%₪')(*+,-./0123456789:;<=>?"
    u"\xC1\x1D" u"„\uF89B\uF89C\uF89D\uF89E\u05BC\uFB4B\uFB35…\u00A0\u05B8\u05B7\u05B5\u05B6\u05B4–—“”‘’\uFB2A\uFB2B\u05BF\u05B0\u05B2\u05B1\u05BB\u05B9"
    u"\xDF\x21" u"\u05B3\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA}]{[|"
    u"\xDE\x1" u"\u05B8"
    u"\0"
    u"\0";

// Python mac_greek
const char16_t codePage10006[] =
    u"\x80\x80" u"Ä¹²É³ÖÜ΅àâä΄¨çéèêë£™îï•½‰ôö¦€ùûü†ΓΔΘΛΞΠß®©ΣΪ§≠°·Α±≤≥¥ΒΕΖΗΙΚΜΦΫΨΩ"
    u"άΝ¬ΟΡ≈Τ«»…\u00A0ΥΧΆΈœ–―“”‘’÷ΉΊΌΎέήίόΏύαβψδεφγηιξκλμνοπώρστθωςχυζϊϋΐΰ\u00AD"
    u"\0"
    u"\0";

// Python mac_cyrillic
const char16_t codePage10007[] =
    u"\x80\x80" u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯ†°Ґ£§•¶І®©™Ђђ≠Ѓѓ∞±≤≥іµґЈЄєЇїЉљЊњ"
    u"јЅ¬√ƒ≈∆«»…\u00A0ЋћЌќѕ–—“”‘’÷„ЎўЏџ№Ёёяабвгдежзийклмнопрстуфхцчшщъыьэю€"
    u"\0"
    u"\0";

// Python mac_romanian
const char16_t codePage10010[] =
    u"\x80\x80" u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ĂȘ∞±≤≥¥µ∂∑∏π∫ªºΩăș"
    u"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›Țț‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ"
    u"\0"
    u"\0";

// Perl MacThai
const char16_t codePage10021[] =
    u"\x1\x7E" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#$%&'()*+,-./0123456789:;<=>?@"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~"
    u"\x80\x8" u"«»…\u0E48\u0E49\u0E4A\u0E4B\u0E4C"
    u"\x8D\x3" u"“”\u0E4D"
    u"\x91\x7" u"•\u0E31\u0E47\u0E34\u0E35\u0E36\u0E37"
    u"\x9D\x2" u"‘’"
    u"\xA0\x31" u"\u00A0กขฃคฅฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลฦวศษสหฬอฮฯะ"
    u"\xD2\x2" u"าำ"
    u"\xD8\xF" u"\u0E38\u0E39\u0E3A\u2060\u200B–—฿เแโใไๅๆ"
    u"\xEE\xE" u"™๏๐๑๒๓๔๕๖๗๘๙®©"
    u"\x88\x5" u"\u0E48\u0E49\u0E4A\u0E4B\u0E4C"
    u"\x98\x5" u"\u0E48\u0E49\u0E4A\u0E4B\u0E4C"
    u"\xD1\x1" u"\u0E31"
    u"\xD4\x4" u"\u0E34\u0E35\u0E36\u0E37"
    u"\xE7\x7" u"\u0E47\u0E48\u0E49\u0E4A\u0E4B\u0E4C\u0E4D"
    u"\0"
    u"\0";

// Python mac_latin2
const char16_t codePage10029[] =
    u"\x80\x80" u"ÄĀāÉĄÖÜáąČäčĆćéŹźĎíďĒēĖóėôöõúĚěü†°Ę£§•¶ß®©™ę¨≠ģĮįĪ≤≥īĶ∂∑łĻļĽľĹĺŅ"
    u"ņŃ¬√ńŇ∆«»…\u00A0ňŐÕőŌ–—“”‘’÷◊ōŔŕŘ‹›řŖŗŠ‚„šŚśÁŤťÍŽžŪÓÔūŮÚůŰűŲųÝýķŻŁżĢˇ"
    u"\0"
    u"\0";

// Python mac_iceland
const char16_t codePage10079[] =
    u"\x80\x80" u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûüÝ°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
    u"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€ÐðÞþý·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ"
    u"\0"
    u"\0";

// Python mac_turkish
const char16_t codePage10081[] =
    u"\x80\x80" u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
    u"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸĞğİıŞş‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙ\uF8A0ˆ˜¯˘˙˚¸˝˛ˇ"
    u"\0"
    u"\0";

// Python mac_croatian
const char16_t codePage10082[] =
    u"\x80\x80" u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®Š™´¨≠ŽØ∞±≤≥∆µ∂∑∏š∫ªºΩžø"
    u"¿¡¬√ƒ≈Ć«Č…\u00A0ÀÃÕŒœĐ—“”‘’÷◊\uF8FF©⁄€‹›Æ»–·‚„‰ÂćÁčÈÍÎÏÌÓÔđÒÚÛÙıˆ˜¯πË˚¸Êæˇ"
    u"\0"
    u"\0";

// ISO 646:1983: ASCII with a currency sign and an overline
const char16_t codePage20105[] =
    u"\x1\x7F" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#¤%&'()*+,-./0123456789:;<=>?@"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}‾\x7F"
    u"\0"
    u"\0";

// iconv ISO646-DE
const char16_t codePage20106[] =
    u"\x1\x7F" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#$%&'()*+,-./0123456789:;<=>?§"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÜ^_`abcdefghijklmnopqrstuvwxyzäöüß\x7F"
    u"\0"
    u"\0";

// iconv ISO646-SE
const char16_t codePage20107[] =
    u"\x1\x7F" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#¤%&'()*+,-./0123456789:;<=>?@"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÅ^_`abcdefghijklmnopqrstuvwxyzäöå‾\x7F"
    u"\0"
    u"\0";

// iconv ISO646-NO
const char16_t codePage20108[] =
    u"\x1\x7F" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\"#$%&'()*+,-./0123456789:;<=>?@"
    u"ABCDEFGHIJKLMNOPQRSTUVWXYZÆØÅ^_`abcdefghijklmnopqrstuvwxyzæøå‾\x7F"
    u"\0"
    u"\0";

// iconv ASCII
const char16_t codePage20127[] =
    u"\0"
    u"\0";

// iconv T.61-8BIT
const char16_t codePage20261[] =
    u"\x1\x22" u"\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F !\""
    u"\x25\x37" u"%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ["
    u"\x5D\x1" u"]"
    u"\x5F\x1" u"_"
    u"\x61\x1A" u"abcdefghijklmnopqrstuvwxyz"
    u"\x7C\x1" u"|"
    u"\x7F\x21" u"\x7F\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F"
    u"\xA1\x8" u"¡¢£$¥#§¤"
    u"\xAB\x1" u"«"
    u"\xB0\x9" u"°±²³×µ¶·÷"
    u"\xBB\x5" u"»¼½¾¿"
    u"\xE0\x5" u"\u2126ÆÐªĦ"
    u"\xE6\x19" u"ĲĿŁØŒºÞŦŊŉĸæđðħıĳŀłøœßþŧŋ"
    u"\xC141\x1" u"À"
    u"\xC145\x1" u"È"
    u"\xC149\x1" u"Ì"
    u"\xC14F\x1" u"Ò"
    u"\xC155\x1" u"Ù"
    u"\xC161\x1" u"à"
    u"\xC165\x1" u"è"
    u"\xC169\x1" u"ì"
    u"\xC16F\x1" u"ò"
    u"\xC175\x1" u"ù"
    u"\xC220\x1" u"´"
    u"\xC241\x1" u"Á"
    u"\xC243\x1" u"Ć"
    u"\xC245\x1" u"É"
    u"\xC249\x1" u"Í"
    u"\xC24C\x1" u"Ĺ"
    u"\xC24E\x2" u"ŃÓ"
    u"\xC252\x2" u"ŔŚ"
    u"\xC255\x1" u"Ú"
    u"\xC259\x2" u"ÝŹ"
    u"\xC261\x1" u"á"
    u"\xC263\x1" u"ć"
    u"\xC265\x1" u"é"
    u"\xC269\x1" u"í"
    u"\xC26C\x1" u"ĺ"
    u"\xC26E\x2" u"ńó"
    u"\xC272\x2" u"ŕś"
    u"\xC275\x1" u"ú"
    u"\xC279\x2" u"ýź"
    u"\xC341\x1" u"Â"
    u"\xC343\x1" u"Ĉ"
    u"\xC345\x1" u"Ê"
    u"\xC347\x4" u"ĜĤÎĴ"
    u"\xC34F\x1" u"Ô"
    u"\xC353\x1" u"Ŝ"
    u"\xC355\x1" u"Û"
    u"\xC357\x1" u"Ŵ"
    u"\xC359\x1" u"Ŷ"
    u"\xC361\x1" u"â"
    u"\xC363\x1" u"ĉ"
    u"\xC365\x1" u"ê"
    u"\xC367\x4" u"ĝĥîĵ"
    u"\xC36F\x1" u"ô"
    u"\xC373\x1" u"ŝ"
    u"\xC375\x1" u"û"
    u"\xC377\x1" u"ŵ"
    u"\xC379\x1" u"ŷ"
    u"\xC441\x1" u"Ã"
    u"\xC449\x1" u"Ĩ"
    u"\xC44E\x2" u"ÑÕ"
    u"\xC455\x1" u"Ũ"
    u"\xC461\x1" u"ã"
    u"\xC469\x1" u"ĩ"
    u"\xC46E\x2" u"ñõ"
    u"\xC475\x1" u"ũ"
    u"\xC520\x1" u"¯"
    u"\xC541\x1" u"Ā"
    u"\xC545\x1" u"Ē"
    u"\xC549\x1" u"Ī"
    u"\xC54F\x1" u"Ō"
    u"\xC555\x1" u"Ū"
    u"\xC561\x1" u"ā"
    u"\xC565\x1" u"ē"
    u"\xC569\x1" u"ī"
    u"\xC56F\x1" u"ō"
    u"\xC575\x1" u"ū"
    u"\xC620\x1" u"˘"
    u"\xC641\x1" u"Ă"
    u"\xC647\x1" u"Ğ"
    u"\xC655\x1" u"Ŭ"
    u"\xC661\x1" u"ă"
    u"\xC667\x1" u"ğ"
    u"\xC675\x1" u"ŭ"
    u"\xC720\x1" u"˙"
    u"\xC743\x1" u"Ċ"
    u"\xC745\x1" u"Ė"
    u"\xC747\x1" u"Ġ"
    u"\xC749\x1" u"İ"
    u"\xC75A\x1" u"Ż"
    u"\xC763\x1" u"ċ"
    u"\xC765\x1" u"ė"
    u"\xC767\x1" u"ġ"
    u"\xC77A\x1" u"ż"
    u"\xC820\x1" u"¨"
    u"\xC841\x1" u"Ä"
    u"\xC845\x1" u"Ë"
    u"\xC849\x1" u"Ï"
    u"\xC84F\x1" u"Ö"
    u"\xC855\x1" u"Ü"
    u"\xC859\x1" u"Ÿ"
    u"\xC861\x1" u"ä"
    u"\xC865\x1" u"ë"
    u"\xC869\x1" u"ï"
    u"\xC86F\x1" u"ö"
    u"\xC875\x1" u"ü"
    u"\xC879\x1" u"ÿ"
    u"\xCA20\x1" u"˚"
    u"\xCA41\x1" u"Å"
    u"\xCA55\x1" u"Ů"
    u"\xCA61\x1" u"å"
    u"\xCA75\x1" u"ů"
    u"\xCB20\x1" u"¸"
    u"\xCB43\x1" u"Ç"
    u"\xCB47\x1" u"Ģ"
    u"\xCB4B\x2" u"ĶĻ"
    u"\xCB4E\x1" u"Ņ"
    u"\xCB52\x3" u"ŖŞŢ"
    u"\xCB63\x1" u"ç"
    u"\xCB67\x1" u"ģ"
    u"\xCB6B\x2" u"ķļ"
    u"\xCB6E\x1" u"ņ"
    u"\xCB72\x3" u"ŗşţ"
    u"\xCD20\x1" u"˝"
    u"\xCD4F\x1" u"Ő"
    u"\xCD55\x1" u"Ű"
    u"\xCD6F\x1" u"ő"
    u"\xCD75\x1" u"ű"
    u"\xCE20\x1" u"˛"
    u"\xCE41\x1" u"Ą"
    u"\xCE45\x1" u"Ę"
    u"\xCE49\x1" u"Į"
    u"\xCE55\x1" u"Ų"
    u"\xCE61\x1" u"ą"
    u"\xCE65\x1" u"ę"
    u"\xCE69\x1" u"į"
    u"\xCE75\x1" u"ų"
    u"\xCF20\x1" u"ˇ"
    u"\xCF43\x3" u"ČĎĚ"
    u"\xCF4C\x1" u"Ľ"
    u"\xCF4E\x1" u"Ň"
    u"\xCF52\x3" u"ŘŠŤ"
    u"\xCF5A\x1" u"Ž"
    u"\xCF63\x3" u"čďě"
    u"\xCF6C\x1" u"ľ"
    u"\xCF6E\x1" u"ň"
    u"\xCF72\x3" u"řšť"
    u"\xCF7A\x1" u"ž"
    u"\0"
    u"\0";

// iconv ISO6937
const char16_t codePage20269[] =
    u"\x80\x24" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0¡¢£"
    u"\xA5\x1" u"¥"
    u"\xA7\x19" u"§¤‘“«←↑→↓°±²³×µ¶·÷’”»¼½¾¿"
    u"\xD0\x8" u"—¹®©™♪¬¦"
    u"\xDC\x9" u"⅛⅜⅝⅞\u2126ÆÐªĦ"
    u"\xE6\x1A" u"ĲĿŁØŒºÞŦŊŉĸæđðħıĳŀłøœßþŧŋ\u00AD"
    u"\xC141\x1" u"À"
    u"\xC145\x1" u"È"
    u"\xC149\x1" u"Ì"
    u"\xC14F\x1" u"Ò"
    u"\xC155\x1" u"Ù"
    u"\xC161\x1" u"à"
    u"\xC165\x1" u"è"
    u"\xC169\x1" u"ì"
    u"\xC16F\x1" u"ò"
    u"\xC175\x1" u"ù"
    u"\xC220\x1" u"´"
    u"\xC241\x1" u"Á"
    u"\xC243\x1" u"Ć"
    u"\xC245\x1" u"É"
    u"\xC249\x1" u"Í"
    u"\xC24C\x1" u"Ĺ"
    u"\xC24E\x2" u"ŃÓ"
    u"\xC252\x2" u"ŔŚ"
    u"\xC255\x1" u"Ú"
    u"\xC259\x2" u"ÝŹ"
    u"\xC261\x1" u"á"
    u"\xC263\x1" u"ć"
    u"\xC265\x1" u"é"
    u"\xC269\x1" u"í"
    u"\xC26C\x1" u"ĺ"
    u"\xC26E\x2" u"ńó"
    u"\xC272\x2" u"ŕś"
    u"\xC275\x1" u"ú"
    u"\xC279\x2" u"ýź"
    u"\xC341\x1" u"Â"
    u"\xC343\x1" u"Ĉ"
    u"\xC345\x1" u"Ê"
    u"\xC347\x4" u"ĜĤÎĴ"
    u"\xC34F\x1" u"Ô"
    u"\xC353\x1" u"Ŝ"
    u"\xC355\x1" u"Û"
    u"\xC357\x1" u"Ŵ"
    u"\xC359\x1" u"Ŷ"
    u"\xC361\x1" u"â"
    u"\xC363\x1" u"ĉ"
    u"\xC365\x1" u"ê"
    u"\xC367\x4" u"ĝĥîĵ"
    u"\xC36F\x1" u"ô"
    u"\xC373\x1" u"ŝ"
    u"\xC375\x1" u"û"
    u"\xC377\x1" u"ŵ"
    u"\xC379\x1" u"ŷ"
    u"\xC441\x1" u"Ã"
    u"\xC449\x1" u"Ĩ"
    u"\xC44E\x2" u"ÑÕ"
    u"\xC455\x1" u"Ũ"
    u"\xC461\x1" u"ã"
    u"\xC469\x1" u"ĩ"
    u"\xC46E\x2" u"ñõ"
    u"\xC475\x1" u"ũ"
    u"\xC520\x1" u"¯"
    u"\xC541\x1" u"Ā"
    u"\xC545\x1" u"Ē"
    u"\xC549\x1" u"Ī"
    u"\xC54F\x1" u"Ō"
    u"\xC555\x1" u"Ū"
    u"\xC561\x1" u"ā"
    u"\xC565\x1" u"ē"
    u"\xC569\x1" u"ī"
    u"\xC56F\x1" u"ō"
    u"\xC575\x1" u"ū"
    u"\xC620\x1" u"˘"
    u"\xC641\x1" u"Ă"
    u"\xC647\x1" u"Ğ"
    u"\xC655\x1" u"Ŭ"
    u"\xC661\x1" u"ă"
    u"\xC667\x1" u"ğ"
    u"\xC675\x1" u"ŭ"
    u"\xC720\x1" u"˙"
    u"\xC743\x1" u"Ċ"
    u"\xC745\x1" u"Ė"
    u"\xC747\x1" u"Ġ"
    u"\xC749\x1" u"İ"
    u"\xC75A\x1" u"Ż"
    u"\xC763\x1" u"ċ"
    u"\xC765\x1" u"ė"
    u"\xC767\x1" u"ġ"
    u"\xC77A\x1" u"ż"
    u"\xC820\x1" u"¨"
    u"\xC841\x1" u"Ä"
    u"\xC845\x1" u"Ë"
    u"\xC849\x1" u"Ï"
    u"\xC84F\x1" u"Ö"
    u"\xC855\x1" u"Ü"
    u"\xC859\x1" u"Ÿ"
    u"\xC861\x1" u"ä"
    u"\xC865\x1" u"ë"
    u"\xC869\x1" u"ï"
    u"\xC86F\x1" u"ö"
    u"\xC875\x1" u"ü"
    u"\xC879\x1" u"ÿ"
    u"\xCA20\x1" u"˚"
    u"\xCA41\x1" u"Å"
    u"\xCA55\x1" u"Ů"
    u"\xCA61\x1" u"å"
    u"\xCA75\x1" u"ů"
    u"\xCB20\x1" u"¸"
    u"\xCB43\x1" u"Ç"
    u"\xCB47\x1" u"Ģ"
    u"\xCB4B\x2" u"ĶĻ"
    u"\xCB4E\x1" u"Ņ"
    u"\xCB52\x3" u"ŖŞŢ"
    u"\xCB63\x1" u"ç"
    u"\xCB67\x1" u"ģ"
    u"\xCB6B\x2" u"ķļ"
    u"\xCB6E\x1" u"ņ"
    u"\xCB72\x3" u"ŗşţ"
    u"\xCD20\x1" u"˝"
    u"\xCD4F\x1" u"Ő"
    u"\xCD55\x1" u"Ű"
    u"\xCD6F\x1" u"ő"
    u"\xCD75\x1" u"ű"
    u"\xCE20\x1" u"˛"
    u"\xCE41\x1" u"Ą"
    u"\xCE45\x1" u"Ę"
    u"\xCE49\x1" u"Į"
    u"\xCE55\x1" u"Ų"
    u"\xCE61\x1" u"ą"
    u"\xCE65\x1" u"ę"
    u"\xCE69\x1" u"į"
    u"\xCE75\x1" u"ų"
    u"\xCF20\x1" u"ˇ"
    u"\xCF43\x3" u"ČĎĚ"
    u"\xCF4C\x1" u"Ľ"
    u"\xCF4E\x1" u"Ň"
    u"\xCF52\x3" u"ŘŠŤ"
    u"\xCF5A\x1" u"Ž"
    u"\xCF63\x3" u"čďě"
    u"\xCF6C\x1" u"ľ"
    u"\xCF6E\x1" u"ň"
    u"\xCF72\x3" u"řšť"
    u"\xCF7A\x1" u"ž"
    u"\0"
    u"\0";

// iconv IBM273
const char16_t codePage20273[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0â{àáãåçñÄ.<(+!&éêëèíîïì~Ü$*);^-/Â[ÀÁÃÅÇÑö,%_>?øÉÊËÈÍÎÏÌ`:#§'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µßstuvwxyz¡¿ÐÝÞ®¢£¥·©@¶¼½¾¬|¯¨´×ä"
    u"ABCDEFGHI\u00ADô¦òóõüJKLMNOPQR¹û}ùúÿÖ÷STUVWXYZ²Ô\\ÒÓÕ0123456789³Û]ÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM277
const char16_t codePage20277[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáã}çñ#.<(+!&éêëèíîïìß¤Å*);^-/ÂÄÀÁÃ$ÇÑø,%_>?¦ÉÊËÈÍÎÏÌ`:ÆØ'=\"@"
    u"abcdefghi«»ðýþ±°jklmnopqrªº{¸[]µüstuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾¬|¯¨´×æ"
    u"ABCDEFGHI\u00ADôöòóõåJKLMNOPQR¹û~ùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1143, without the euro sign
const char16_t codePage20278[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0â{àáã}çñ§.<(+!&`êëèíîïìß¤Å*);^-/Â#ÀÁÃ$ÇÑö,%_>?ø\\ÊËÈÍÎÏÌé:ÄÖ'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ]µüstuvwxyz¡¿ÐÝÞ®¢£¥·©[¶¼½¾¬|¯¨´×ä"
    u"ABCDEFGHI\u00ADô¦òóõåJKLMNOPQR¹û~ùúÿÉ÷STUVWXYZ²Ô@ÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM280
const char16_t codePage20280[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âä{áãå\\ñ°.<(+!&]êë}íîï~ßé$*);^-/ÂÄÀÁÃÅÇÑò,%_>?øÉÊËÈÍÎÏÌù:£§'=\"Ø"
    u"abcdefghi«»ðýþ±[jklmnopqrªºæ¸Æ¤µìstuvwxyz¡¿ÐÝÞ®¢#¥·©@¶¼½¾¬|¯¨´×à"
    u"ABCDEFGHI\u00ADôö¦óõèJKLMNOPQR¹ûü`úÿç÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM284
const char16_t codePage20284[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåç¦[.<(+|&éêëèíîïìß]$*);¬-/ÂÄÀÁÃÅÇ#ñ,%_>?øÉÊËÈÍÎÏÌ`:Ñ@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ¨stuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾^!¯~´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1146, without the euro sign
const char16_t codePage20285[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ$.<(+|&éêëèíîïìß!£*);¬-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ¯stuvwxyz¡¿ÐÝÞ®¢[¥·©§¶¼½¾^]~¨´×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xA1\x1" u"‾"
    u"\0";

// iconv IBM290, with half-width katakana
const char16_t codePage20290[] =
    u"\x1\x56" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"｡｢｣､･ｦｧｨｩ£.<(+|&ｪｫｬｭｮｯ"
    u"\x58\x1" u"ｰ"
    u"\x5A\x8" u"!¥*);¬-/"
    u"\x6A\x6" u"¦,%_>?"
    u"\x79\x7" u"`:#@'=\""
    u"\x81\xA" u"ｱｲｳｴｵｶｷｸｹｺ"
    u"\x8C\xF" u"ｻｼｽｾｿﾀﾁﾂﾃﾄﾅﾆﾇﾈﾉ"
    u"\x9D\x3" u"ﾊﾋﾌ"
    u"\xA1\xA" u"‾ﾍﾎﾏﾐﾑﾒﾓﾔﾕ"
    u"\xAC\x4" u"ﾖﾗﾘﾙ"
    u"\xBA\x6" u"ﾚﾛﾜﾝ゛゜"
    u"\xC1\x9" u"ABCDEFGHI"
    u"\xD1\x9" u"JKLMNOPQR"
    u"\xE0\x1" u"$"
    u"\xE2\x8" u"STUVWXYZ"
    u"\xF0\xA" u"0123456789"
    u"\xFF\x1" u"\x9F"
    u"\0"
    u"\0";

// iconv IBM297
const char16_t codePage20297[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âä@áãå\\ñ°.<(+!&{êë}íîïìß§$*);^-/ÂÄÀÁÃÅÇÑù,%_>?øÉÊËÈÍÎÏÌµ:£à'=\"Ø"
    u"abcdefghi«»ðýþ±[jklmnopqrªºæ¸Æ¤`¨stuvwxyz¡¿ÐÝÞ®¢#¥·©]¶¼½¾¬|¯~´×é"
    u"ABCDEFGHI\u00ADôöòóõèJKLMNOPQR¹ûü¦úÿç÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM420
const char16_t codePage20420[] =
    u"\x1\x44" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0\u0651\uFE7D\u0640"
    u"\x46\xD" u"\u0621\u0622\uFE82\u0623¢.<(+|&\uFE84\u0624"
    u"\x55\x61" u"\u0626\u0627\uFE8E\u0628\uFE91!$*);¬-/\u0629\u062A\uFE97\u062B\uFE9B\u062C\uFE9F\u062D¦,%_>?\uFEA3\u062E\uFEA7\u062F\u0630\u0631\u0632\u0633\uFEB3،:#@'=\"\u0634abcdefghi\uFEB7\u0635\uFEBB\u0636\uFEBF\u0637\u0638jklm"
    u"nopqr\u0639\uFECA\uFECB\uFECC\u063A\uFECE\uFECF÷stuvwxyz\uFED0\u0641\uFED3\u0642\uFED7\u0643\uFEDB\u0644\uFEF5\uFEF6\uFEF7\uFEF8"
    u"\xB8\x14" u"\uFEFB\uFEFC\uFEDF\u0645\uFEE3\u0646\uFEE7\u0647\u061BABCDEFGHI\u00AD\uFEEB"
    u"\xCD\x1" u"\uFEEC"
    u"\xCF\x12" u"\u0648\u061FJKLMNOPQR\u0649\uFEF0\u064A\uFEF2\uFEF3\u0660×"
    u"\xE2\xA" u"STUVWXYZ\u0661\u0662"
    u"\xED\xD" u"\u0663\u0664\u06650123456789"
    u"\xFB\x5" u"\u0666\u0667\u0668\u0669\x9F"
    u"\0"
    u"\0";

// iconv IBM423
const char16_t codePage20423[] =
    u"\x1\x67" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"ΑΒΓΔΕΖΗΘΙ[.<(+!&ΚΛΜΝΞΟΠΡΣ]$*);^-/ΤΥΦΧΨΩ"
    u"\x6B\x5" u",%_>?"
    u"\x71\x3" u"ΆΈΉ"
    u"\x75\x3B" u"ΊΌΎΏ`:£§'=\"ÄabcdefghiαβγδεζÖjklmnopqrηθικλμÜ¨stuvwxyzνξοπρς"
    u"\xB1\x19" u"άέήϊίόύϋώστυφχψ¸ABCDEFGHI"
    u"\xCB\x16" u"ωÂàäê´JKLMNOPQR±éèëîï°"
    u"\xE2\x1B" u"STUVWXYZ½öôûùü0123456789ÿçÇ"
    u"\xFF\x1" u"\x9F"
    u"\0"
    u"\0";

// Python cp424
const char16_t codePage20424[] =
    u"\x1\x6F" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8¢.<(+|&\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1!$*);¬-/\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9¦,%_>?"
    u"\x71\x1" u"\u05EA"
    u"\x74\x1" u"\u00A0"
    u"\x78\x8" u"‗`:#@'=\""
    u"\x81\xB" u"abcdefghi«»"
    u"\x8F\xB" u"±°jklmnopqr"
    u"\x9D\x1" u"¸"
    u"\x9F\xB" u"¤µ~stuvwxyz"
    u"\xAF\x1C" u"®^£¥·©§¶¼½¾[]¯¨´×{ABCDEFGHI\u00AD"
    u"\xD0\xB" u"}JKLMNOPQR¹"
    u"\xE0\xB" u"\\÷STUVWXYZ²"
    u"\xF0\xB" u"0123456789³"
    u"\xFF\x1" u"\x9F"
    u"\0"
    u"\0";

// iconv IBM9030
const char16_t codePage20838[] =
    u"\x1\x50" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0กขฃคฅฆง[¢.<(+|&"
    u"\x52\x78" u"จฉชซฌญฎ]!$*);¬-/ฏฐฑฒณดต^¦,%_>?฿\u0E4Eถทธนบปผ`:#@'=\"๏abcdefghiฝพฟภมย๚j"
    u"klmnopqrรฤลฦวศ๛~stuvwxyzษสหฬอฮ๐๑๒๓๔๕๖๗๘๙ฯะ\u0E31าำ\u0E34{ABCDEFGHI"
    u"\xCB\x16" u"\u0E35\u0E36\u0E37\u0E38\u0E39}JKLMNOPQR\u0E3Aเแโใไ\\"
    u"\xE2\x1B" u"STUVWXYZๅๆ\u0E47\u0E48\u0E49\u0E4A0123456789\u0E4B\u0E4C\u0E4D"
    u"\xFF\x1" u"\x9F"
    u"\x51\x1" u"\u0E48"
    u"\xCA\x1" u"\u0E49"
    u"\xE1\x1" u"\u0E4A"
    u"\xFD\x2" u"\u0E4B\u0E4C"
    u"\0"
    u"\0";

// iconv KOI8-R
const char16_t codePage20866[] =
    u"\x80\x80" u"─│┌┐└┘├┤┬┴┼▀▄█▌▐░▒▓⌠■∙√≈≤≥\u00A0⌡°²·÷═║╒ё╓╔╕╖╗╘╙╚╛╜╝╞╟╠╡Ё╢╣╤╥╦╧╨╩╪╫╬©"
    u"юабцдефгхийклмнопярстужвьызшэщчъЮАБЦДЕФГХИЙКЛМНОПЯРСТУЖВЬЫЗШЭЩЧЪ"
    u"\0"
    u"\0";

// iconv IBM1149, without the euro sign
const char16_t codePage20871[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñÞ.<(+!&éêëèíîïìßÆ$*);Ö-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌð:#Ð'=\"Ø"
    u"abcdefghi«»`ý{±°jklmnopqrªº}¸]¤µöstuvwxyz¡¿@Ý[®¢£¥·©§¶¼½¾¬|¯¨\\×þ"
    u"ABCDEFGHI\u00ADô~òóõæJKLMNOPQR¹ûüùúÿ´÷STUVWXYZ²Ô^ÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\xBC\x1" u"‾"
    u"\0";

// iconv IBM880
const char16_t codePage20880[] =
    u"\x1\x40" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\x42\x3" u"ђѓё"
    u"\x46\xF" u"ѕіїј[.<(+!&љњћќ"
    u"\x56\xE" u"џЪ№Ђ]$*);^-/ЃЁ"
    u"\x65\xE" u"ЅІЇЈЉ¦,%_>?ЊЋЌ"
    u"\x75\x4" u"Џюаб"
    u"\x7A\x27" u":#@'=\"цabcdefghiдефгхийjklmnopqrклмнопя"
    u"\xA2\x1E" u"stuvwxyzрстужвьызшэщчъЮАБЦДЕФГ"
    u"\xC1\xF" u"ABCDEFGHIХИЙКЛМ"
    u"\xD1\x2F" u"JKLMNOPQRНОПЯРС\\¤STUVWXYZТУЖВЬЫ0123456789ЗШЭЩЧ\x9F"
    u"\0"
    u"\0";

// iconv IBM905
const char16_t codePage20905[] =
    u"\x1\x40" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\x42\x4" u"âäàá"
    u"\x47\x1F" u"ċ{ñÇ.<(+!&éêëèíîïìßĞİ*);^-/ÂÄÀÁ"
    u"\x67\x9" u"Ċ[Ñş,%_>?"
    u"\x71\x1D" u"ÉÊËÈÍÎÏÌı:ÖŞ'=Ü˘abcdefghiħĉŝŭ"
    u"\x8F\xF" u"|°jklmnopqrĥĝĵ˛"
    u"\x9F\xF" u"¤µöstuvwxyzĦĈŜŬ"
    u"\xAF\x8" u"@·£ż}Ż§]"
    u"\xB8\x27" u"½$ĤĜĴ¨´×çABCDEFGHI\u00ADô~òóġğJKLMNOPQR`û\\ùú"
    u"\xE0\x20" u"ü÷STUVWXYZ²Ô#ÒÓĠ0123456789³Û\"ÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1047, with the characters of ISO-8859-15
const char16_t codePage20924[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0âäàáãåçñ¢.<(+|&éêëèíîïìß!$*);^-/ÂÄÀÁÃÅÇÑŠ,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Ø"
    u"abcdefghi«»ðýþ±°jklmnopqrªºæžÆ€µ~stuvwxyz¡¿Ð[Þ®¬£¥·©§¶ŒœŸÝš¯]Ž×{"
    u"ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ\x9F"
    u"\0"
    u"\0";

// iconv IBM1025
const char16_t codePage21025[] =
    u"\x1\xFF" u"\x01\x02\x03\x9C\x09\x86\x7F\x97\x8D\x8E\x0B\x0C\x0D\x0E\x0F\x10\x11\x12\x13\x9D\x85\x08\x87\x18\x19\x92\x8F\x1C\x1D\x1E\x1F\x80\x81\x82\x83\x84\x0A\x17\x1B\x88\x89\x8A\x8B\x8C\x05\x06\x07\x90\x91\x16\x93\x94\x95\x96\x04\x98\x99\x9A\x9B\x14\x15\x9E\x1A "
    u"\u00A0ђѓёєѕіїј[.<(+!&љњћќўџЪ№Ђ]$*);^-/ЃЁЄЅІЇЈЉ|,%_>?ЊЋЌ\u00ADЎЏюаб`:#@'=\"ц"
    u"abcdefghiдефгхийjklmnopqrклмнопя~stuvwxyzрстужвьызшэщчъЮАБЦДЕФГ{"
    u"ABCDEFGHIХИЙКЛМ}JKLMNOPQRНОПЯРС\\§STUVWXYZТУЖВЬЫ0123456789ЗШЭЩЧ\x9F"
    u"\0"
    u"\0";

// iconv KOI8-U
const char16_t codePage21866[] =
    u"\x80\x80" u"─│┌┐└┘├┤┬┴┼▀▄█▌▐░▒▓⌠■∙√≈≤≥\u00A0⌡°²·÷═║╒ёє╔ії╗╘╙╚╛ґ╝╞╟╠╡ЁЄ╣ІЇ╦╧╨╩╪Ґ╬©"
    u"юабцдефгхийклмнопярстужвьызшэщчъЮАБЦДЕФГХИЙКЛМНОПЯРСТУЖВЬЫЗШЭЩЧЪ"
    u"\0"
    u"\0";

// iconv ISO-8859-1
const char16_t codePage28591[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ"
    u"\0"
    u"\0";

// iconv ISO-8859-2
const char16_t codePage28592[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0Ą˘Ł¤ĽŚ§¨ŠŞŤŹ\u00ADŽŻ°ą˛ł´ľśˇ¸šşťź˝žż"
    u"ŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×ŘŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüýţ˙"
    u"\0"
    u"\0";

// iconv ISO-8859-3
const char16_t codePage28593[] =
    u"\x80\x25" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0Ħ˘£¤"
    u"\xA6\x8" u"Ĥ§¨İŞĞĴ\u00AD"
    u"\xAF\xF" u"Ż°ħ²³´µĥ·¸ışğĵ½"
    u"\xBF\x4" u"żÀÁÂ"
    u"\xC4\xC" u"ÄĊĈÇÈÉÊËÌÍÎÏ"
    u"\xD1\x12" u"ÑÒÓÔĠÖ×ĜÙÚÛÜŬŜßàáâ"
    u"\xE4\xC" u"äċĉçèéêëìíîï"
    u"\xF1\xF" u"ñòóôġö÷ĝùúûüŭŝ˙"
    u"\0"
    u"\0";

// iconv ISO-8859-4
const char16_t codePage28594[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0ĄĸŖ¤ĨĻ§¨ŠĒĢŦ\u00ADŽ¯°ą˛ŗ´ĩļˇ¸šēģŧŊžŋ"
    u"ĀÁÂÃÄÅÆĮČÉĘËĖÍÎĪĐŅŌĶÔÕÖ×ØŲÚÛÜŨŪßāáâãäåæįčéęëėíîīđņōķôõö÷øųúûüũū˙"
    u"\0"
    u"\0";

// iconv ISO-8859-5
const char16_t codePage28595[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0ЁЂЃЄЅІЇЈЉЊЋЌ\u00ADЎЏАБВГДЕЖЗИЙКЛМНОП"
    u"РСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя№ёђѓєѕіїјљњћќ§ўџ"
    u"\0"
    u"\0";

// iconv ISO-8859-6, and Arabic digits are written as ASCII
const char16_t codePage28596[] =
    u"\x80\x21" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0"
    u"\xA4\x1" u"¤"
    u"\xAC\x2" u"،\u00AD"
    u"\xBB\x1" u"\u061B"
    u"\xBF\x1" u"\u061F"
    u"\xC1\x1A" u"\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636\u0637\u0638\u0639\u063A"
    u"\xE0\x13" u"\u0640\u0641\u0642\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A\u064B\u064C\u064D\u064E\u064F\u0650\u0651\u0652"
    u"\0"
    u"\x30\x1" u"\u0660"
    u"\x30\x2" u"۰\u0661"
    u"\x31\x2" u"۱\u0662"
    u"\x32\x2" u"۲\u0663"
    u"\x33\x2" u"۳\u0664"
    u"\x34\x2" u"۴\u0665"
    u"\x35\x2" u"۵\u0666"
    u"\x36\x2" u"۶\u0667"
    u"\x37\x2" u"۷\u0668"
    u"\x38\x2" u"۸\u0669"
    u"\x39\x1" u"۹"
    u"\0";

// iconv ISO-8859-7
const char16_t codePage28597[] =
    u"\x80\x2E" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0‘’£€₯¦§¨©ͺ«¬\u00AD"
    u"\xAF\x23" u"―°±²³΄΅Ά·ΈΉΊ»Ό½ΎΏΐΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡ"
    u"\xD3\x2C" u"ΣΤΥΦΧΨΩΪΫάέήίΰαβγδεζηθικλμνξοπρςστυφχψωϊϋόύώ"
    u"\0"
    u"\0";

// iconv ISO-8859-8
const char16_t codePage28598[] =
    u"\x80\x21" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0"
    u"\xA2\x1D" u"¢£¤¥¦§¨©×«¬\u00AD®¯°±²³´µ¶·¸¹÷»¼½¾"
    u"\xDF\x1C" u"‗\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA"
    u"\xFD\x2" u"\u200E\u200F"
    u"\0"
    u"\0";

// iconv ISO-8859-9
const char16_t codePage28599[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏĞÑÒÓÔÕÖ×ØÙÚÛÜİŞßàáâãäåæçèéêëìíîïğñòóôõö÷øùúûüışÿ"
    u"\0"
    u"\0";

// iconv ISO-8859-10
const char16_t codePage28600[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0ĄĒĢĪĨĶ§ĻĐŠŦŽ\u00ADŪŊ°ąēģīĩķ·ļđšŧž―ūŋ"
    u"ĀÁÂÃÄÅÆĮČÉĘËĖÍÎÏÐŅŌÓÔÕÖŨØŲÚÛÜÝÞßāáâãäåæįčéęëėíîïðņōóôõöũøųúûüýþĸ"
    u"\0"
    u"\0";

// iconv ISO-8859-13
const char16_t codePage28603[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0”¢£¤„¦§Ø©Ŗ«¬\u00AD®Æ°±²³“µ¶·ø¹ŗ»¼½¾æ"
    u"ĄĮĀĆÄÅĘĒČÉŹĖĢĶĪĻŠŃŅÓŌÕÖ×ŲŁŚŪÜŻŽßąįāćäåęēčéźėģķīļšńņóōõö÷ųłśūüżž’"
    u"\0"
    u"\0";

// iconv ISO-8859-14
const char16_t codePage28604[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0Ḃḃ£ĊċḊ§Ẁ©ẂḋỲ\u00AD®ŸḞḟĠġṀṁ¶ṖẁṗẃṠỳẄẅṡ"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏŴÑÒÓÔÕÖṪØÙÚÛÜÝŶßàáâãäåæçèéêëìíîïŵñòóôõöṫøùúûüýŷÿ"
    u"\0"
    u"\0";

// iconv ISO-8859-15
const char16_t codePage28605[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0¡¢£€¥Š§š©ª«¬\u00AD®¯°±²³Žµ¶·ž¹º»ŒœŸ¿"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ"
    u"\0"
    u"\0";

// iconv ISO-8859-16
const char16_t codePage28606[] =
    u"\x80\x80" u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9C\x9D\x9E\x9F\u00A0ĄąŁ€„Š§š©Ș«Ź\u00ADźŻ°±ČłŽ”¶·žčș»ŒœŸż"
    u"ÀÁÂĂÄĆÆÇÈÉÊËÌÍÎÏĐŃÒÓÔŐÖŚŰÙÚÛÜĘȚßàáâăäćæçèéêëìíîïđńòóôőöśűùúûüęțÿ"
    u"\0"
    u"\0";
