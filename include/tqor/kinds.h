#pragma once

// Kinds of resources by number, as files, hosts and repositories hold them.

namespace TQor {

enum class ColTransfType : int { Unknown = -1, Classic = 1, Orlend = 2, Digital = 3, Proof = 4 };

// Of ISO 13655: with or without ultraviolet light and polarisation.
enum class MeasurementCondition : int { None = -1, M0, M1, M2, M3 };

}  // namespace TQor

namespace ProcLink {

// How a device link is stored: ".pl", ".mcdl" or ".udl".
enum class FileType : int { None = 0, Table = 1, MultiChannel = 2, Unified = 3 };

}  // namespace ProcLink
