// The instruction set: number, name and descriptor of every opcode.
//
// The descriptor is for engine extensions; the virtual machine never reads it. Bits 0-7 describe operand 1, bits 8-15
// operand 2 (low half: kinds taken; high half: role), bits 16-23 what the extended value holds, bits 24-27 its kind,
// bit 30 VORN_CONCAT, bit 31 commutative.
#pragma once

#include <cstdint>

// clang-format off
#define VORN_OPCODES(X) \
    X(0, VORN_NOP, 0x0) \
    X(1, VORN_ADD, 0x707) \
    X(2, VORN_SUB, 0x707) \
    X(3, VORN_MUL, 0x80000707) \
    X(4, VORN_DIV, 0x707) \
    X(5, VORN_MOD, 0x707) \
    X(6, VORN_SL, 0x707) \
    X(7, VORN_SR, 0x707) \
    X(8, VORN_CONCAT, 0x40000707) \
    X(9, VORN_BW_OR, 0x80000707) \
    X(10, VORN_BW_AND, 0x80000707) \
    X(11, VORN_BW_XOR, 0x80000707) \
    X(12, VORN_BW_NOT, 0x7) \
    X(13, VORN_BOOL_NOT, 0x7) \
    X(14, VORN_BOOL_XOR, 0x80000707) \
    X(15, VORN_IS_IDENTICAL, 0x80000303) \
    X(16, VORN_IS_NOT_IDENTICAL, 0x80000303) \
    X(17, VORN_IS_EQUAL, 0x80000707) \
    X(18, VORN_IS_NOT_EQUAL, 0x80000707) \
    X(19, VORN_IS_SMALLER, 0x707) \
    X(20, VORN_IS_SMALLER_OR_EQUAL, 0x707) \
    X(21, VORN_CAST, 0x7000003) \
    X(22, VORN_QM_ASSIGN, 0x3) \
    X(23, VORN_ASSIGN_ADD, 0x4046751) \
    X(24, VORN_ASSIGN_SUB, 0x4046751) \
    X(25, VORN_ASSIGN_MUL, 0x4046751) \
    X(26, VORN_ASSIGN_DIV, 0x4046751) \
    X(27, VORN_ASSIGN_MOD, 0x4046751) \
    X(28, VORN_ASSIGN_SL, 0x4046751) \
    X(29, VORN_ASSIGN_SR, 0x4046751) \
    X(30, VORN_ASSIGN_CONCAT, 0x4046751) \
    X(31, VORN_ASSIGN_BW_OR, 0x4046751) \
    X(32, VORN_ASSIGN_BW_AND, 0x4046751) \
    X(33, VORN_ASSIGN_BW_XOR, 0x4046751) \
    X(34, VORN_PRE_INC, 0x1) \
    X(35, VORN_PRE_DEC, 0x1) \
    X(36, VORN_POST_INC, 0x1) \
    X(37, VORN_POST_DEC, 0x1) \
    X(38, VORN_ASSIGN, 0x301) \
    X(39, VORN_ASSIGN_REF, 0xb000101) \
    X(40, VORN_ECHO, 0x7) \
    X(41, VORN_GENERATOR_CREATE, 0x0) \
    X(42, VORN_JMP, 0x20) \
    X(43, VORN_JMPZ, 0x2007) \
    X(44, VORN_JMPNZ, 0x2007) \
    X(45, VORN_JMPZNZ, 0x3002007) \
    X(46, VORN_JMPZ_EX, 0x2007) \
    X(47, VORN_JMPNZ_EX, 0x2007) \
    X(48, VORN_CASE, 0x705) \
    X(49, VORN_CHECK_VAR, 0x101) \
    X(50, VORN_SEND_VAR_NO_REF_EX, 0x1001) \
    X(51, VORN_MAKE_REF, 0x101) \
    X(52, VORN_BOOL, 0x7) \
    X(53, VORN_FAST_CONCAT, 0x707) \
    X(54, VORN_ROPE_INIT, 0x1000701) \
    X(55, VORN_ROPE_ADD, 0x1000701) \
    X(56, VORN_ROPE_END, 0x1000701) \
    X(57, VORN_BEGIN_SILENCE, 0x0) \
    X(58, VORN_END_SILENCE, 0x1) \
    X(59, VORN_INIT_FCALL_BY_NAME, 0x1040300) \
    X(60, VORN_DO_FCALL, 0x0) \
    X(61, VORN_INIT_FCALL, 0x1040310) \
    X(62, VORN_RETURN, 0x3) \
    X(63, VORN_RECV, 0xa110) \
    X(64, VORN_RECV_INIT, 0x40310) \
    X(65, VORN_SEND_VAL, 0x1007) \
    X(66, VORN_SEND_VAR_EX, 0x1001) \
    X(67, VORN_SEND_REF, 0x1001) \
    X(68, VORN_NEW, 0x100a173) \
    X(69, VORN_INIT_NS_FCALL_BY_NAME, 0x1040300) \
    X(70, VORN_FREE, 0x5) \
    X(71, VORN_INIT_ARRAY, 0x186703) \
    X(72, VORN_ADD_ARRAY_ELEMENT, 0x106703) \
    X(73, VORN_INCLUDE_OR_EVAL, 0x8000007) \
    X(74, VORN_UNSET_VAR, 0x10107) \
    X(75, VORN_UNSET_DIM, 0x701) \
    X(76, VORN_UNSET_OBJ, 0x40751) \
    X(77, VORN_FE_RESET_R, 0x2003) \
    X(78, VORN_FE_FETCH_R, 0x3000001) \
    X(79, VORN_EXIT, 0x7) \
    X(80, VORN_FETCH_R, 0x10107) \
    X(81, VORN_FETCH_DIM_R, 0x707) \
    X(82, VORN_FETCH_OBJ_R, 0x40757) \
    X(83, VORN_FETCH_W, 0x10107) \
    X(84, VORN_FETCH_DIM_W, 0x6701) \
    X(85, VORN_FETCH_OBJ_W, 0x40751) \
    X(86, VORN_FETCH_RW, 0x10107) \
    X(87, VORN_FETCH_DIM_RW, 0x6701) \
    X(88, VORN_FETCH_OBJ_RW, 0x40751) \
    X(89, VORN_FETCH_IS, 0x10107) \
    X(90, VORN_FETCH_DIM_IS, 0x707) \
    X(91, VORN_FETCH_OBJ_IS, 0x40757) \
    X(92, VORN_FETCH_FUNC_ARG, 0x10107) \
    X(93, VORN_FETCH_DIM_FUNC_ARG, 0x6703) \
    X(94, VORN_FETCH_OBJ_FUNC_ARG, 0x40753) \
    X(95, VORN_FETCH_UNSET, 0x10107) \
    X(96, VORN_FETCH_DIM_UNSET, 0x701) \
    X(97, VORN_FETCH_OBJ_UNSET, 0x40751) \
    X(98, VORN_FETCH_LIST_R, 0x70b) \
    X(99, VORN_FETCH_CONSTANT, 0x40391) \
    X(100, VORN_CHECK_FUNC_ARG, 0x1001) \
    X(101, VORN_EXT_STMT, 0x0) \
    X(102, VORN_EXT_FCALL_BEGIN, 0x0) \
    X(103, VORN_EXT_FCALL_END, 0x0) \
    X(104, VORN_EXT_NOP, 0x0) \
    X(105, VORN_TICKS, 0x1000000) \
    X(106, VORN_SEND_VAR_NO_REF, 0x1001) \
    X(107, VORN_CATCH, 0x2042003) \
    X(108, VORN_THROW, 0x3) \
    X(109, VORN_FETCH_CLASS, 0x40771) \
    X(110, VORN_CLONE, 0x57) \
    X(111, VORN_RETURN_BY_REF, 0xb000003) \
    X(112, VORN_INIT_METHOD_CALL, 0x1040757) \
    X(113, VORN_INIT_STATIC_METHOD_CALL, 0x1048773) \
    X(114, VORN_ISSET_ISEMPTY_VAR, 0x30107) \
    X(115, VORN_ISSET_ISEMPTY_DIM_OBJ, 0x20707) \
    X(116, VORN_SEND_VAL_EX, 0x1003) \
    X(117, VORN_SEND_VAR, 0x1001) \
    X(118, VORN_INIT_USER_CALL, 0x1000703) \
    X(119, VORN_SEND_ARRAY, 0x1000000) \
    X(120, VORN_SEND_USER, 0x1003) \
    X(121, VORN_STRLEN, 0x7) \
    X(122, VORN_DEFINED, 0x40003) \
    X(123, VORN_TYPE_CHECK, 0x9000007) \
    X(124, VORN_VERIFY_RETURN_TYPE, 0xa103) \
    X(125, VORN_FE_RESET_RW, 0x2003) \
    X(126, VORN_FE_FETCH_RW, 0x3000001) \
    X(127, VORN_FE_FREE, 0x5) \
    X(128, VORN_INIT_DYNAMIC_CALL, 0x1000700) \
    X(129, VORN_DO_ICALL, 0x0) \
    X(130, VORN_DO_UCALL, 0x0) \
    X(131, VORN_DO_FCALL_BY_NAME, 0x0) \
    X(132, VORN_PRE_INC_OBJ, 0x40751) \
    X(133, VORN_PRE_DEC_OBJ, 0x40751) \
    X(134, VORN_POST_INC_OBJ, 0x40751) \
    X(135, VORN_POST_DEC_OBJ, 0x40751) \
    X(136, VORN_ASSIGN_OBJ, 0x40751) \
    X(137, VORN_OP_DATA, 0x0) \
    X(138, VORN_INSTANCEOF, 0x47305) \
    X(139, VORN_DECLARE_CLASS, 0x3) \
    X(140, VORN_DECLARE_INHERITED_CLASS, 0x303) \
    X(141, VORN_DECLARE_FUNCTION, 0x0) \
    X(142, VORN_YIELD_FROM, 0x3) \
    X(143, VORN_DECLARE_CONST, 0x303) \
    X(144, VORN_ADD_INTERFACE, 0x40300) \
    X(145, VORN_DECLARE_INHERITED_CLASS_DELAYED, 0x303) \
    X(146, VORN_VERIFY_ABSTRACT_CLASS, 0x0) \
    X(147, VORN_ASSIGN_DIM, 0x6701) \
    X(148, VORN_ISSET_ISEMPTY_PROP_OBJ, 0x60757) \
    X(149, VORN_HANDLE_EXCEPTION, 0x0) \
    X(150, VORN_USER_OPCODE, 0x0) \
    X(151, VORN_ASSERT_CHECK, 0x2000) \
    X(152, VORN_JMP_SET, 0x2003) \
    X(153, VORN_DECLARE_LAMBDA_FUNCTION, 0x103) \
    X(154, VORN_ADD_TRAIT, 0x40000) \
    X(155, VORN_BIND_TRAITS, 0x0) \
    X(156, VORN_SEPARATE, 0x101) \
    X(157, VORN_FETCH_CLASS_NAME, 0x71) \
    X(158, VORN_CALL_TRAMPOLINE, 0x0) \
    X(159, VORN_DISCARD_EXCEPTION, 0x0) \
    X(160, VORN_YIELD, 0xb000303) \
    X(161, VORN_GENERATOR_RETURN, 0x3) \
    X(162, VORN_FAST_CALL, 0x20) \
    X(163, VORN_FAST_RET, 0x3000) \
    X(164, VORN_RECV_VARIADIC, 0xa110) \
    X(165, VORN_SEND_UNPACK, 0x0) \
    X(166, VORN_POW, 0x707) \
    X(167, VORN_ASSIGN_POW, 0x4046751) \
    X(168, VORN_BIND_GLOBAL, 0x40301) \
    X(169, VORN_COALESCE, 0x2007) \
    X(170, VORN_SPACESHIP, 0x707) \
    X(171, VORN_DECLARE_ANON_CLASS, 0x3000000) \
    X(172, VORN_DECLARE_ANON_INHERITED_CLASS, 0x3000303) \
    X(173, VORN_FETCH_STATIC_PROP_R, 0x47307) \
    X(174, VORN_FETCH_STATIC_PROP_W, 0x47307) \
    X(175, VORN_FETCH_STATIC_PROP_RW, 0x47307) \
    X(176, VORN_FETCH_STATIC_PROP_IS, 0x47307) \
    X(177, VORN_FETCH_STATIC_PROP_FUNC_ARG, 0x47307) \
    X(178, VORN_FETCH_STATIC_PROP_UNSET, 0x47307) \
    X(179, VORN_UNSET_STATIC_PROP, 0x47307) \
    X(180, VORN_ISSET_ISEMPTY_STATIC_PROP, 0x67307) \
    X(181, VORN_FETCH_CLASS_CONSTANT, 0x40373) \
    X(182, VORN_BIND_LEXICAL, 0x100101) \
    X(183, VORN_BIND_STATIC, 0x100301) \
    X(184, VORN_FETCH_THIS, 0x101) \
    X(185, VORN_SEND_FUNC_ARG, 0x1001) \
    X(186, VORN_ISSET_ISEMPTY_THIS, 0x101) \
    X(187, VORN_SWITCH_LONG, 0x300030b) \
    X(188, VORN_SWITCH_STRING, 0x300030b) \
    X(189, VORN_IN_ARRAY, 0x1000303) \
    X(190, VORN_COUNT, 0x103) \
    X(191, VORN_GET_CLASS, 0x103) \
    X(192, VORN_GET_CALLED_CLASS, 0x101) \
    X(193, VORN_GET_TYPE, 0x103) \
    X(194, VORN_FUNC_NUM_ARGS, 0x101) \
    X(195, VORN_FUNC_GET_ARGS, 0x103) \
    X(196, VORN_UNSET_CV, 0x101) \
    X(197, VORN_ISSET_ISEMPTY_CV, 0x20101) \
    X(198, VORN_FETCH_LIST_W, 0x701)
// clang-format on

enum vorn_opcode : uint8_t {
#define VORN_OPCODE_NAME(number, name, flags) name = number,
    VORN_OPCODES(VORN_OPCODE_NAME)
#undef VORN_OPCODE_NAME

    // While compiling only; the finishing pass turns them into jumps.
    VORN_PSEUDO_GOTO = 253,
    VORN_PSEUDO_BREAK = 254,
    VORN_PSEUDO_CONTINUE = 255,
};

inline constexpr int VORN_OPCODE_COUNT = 199;

// These do nothing with their operand but ask whether it is true. Their extended value is the virtual machine's.
constexpr bool vorn_tests_truth(uint8_t opcode) {
    return opcode == VORN_JMPZ || opcode == VORN_JMPNZ || opcode == VORN_JMPZ_EX || opcode == VORN_JMPNZ_EX ||
           opcode == VORN_BOOL || opcode == VORN_BOOL_NOT;
}

// How a variable, element or property is fetched.
enum vorn_fetch_mode : int {
    FETCH_R = 0,
    FETCH_W = 1,
    FETCH_RW = 2,
    FETCH_IS = 3,
    FETCH_FUNC_ARG = 4,
    FETCH_UNSET = 5,
};

// Includes, and the extended value of VORN_INCLUDE_OR_EVAL.
enum vorn_include_kind : int {
    INCLUDE_MAIN = 0,
    INCLUDE_EVAL = 1,
    INCLUDE_INCLUDE = 2,
    INCLUDE_INCLUDE_ONCE = 4,
    INCLUDE_REQUIRE = 8,
    INCLUDE_REQUIRE_ONCE = 16,
};

// Returns the keyword for this kind of inclusion, or null for a kind that no script can write.
constexpr const char* vorn_include_word(int kind) {
    switch (kind) {
    case INCLUDE_EVAL: return "eval";
    case INCLUDE_INCLUDE: return "include";
    case INCLUDE_INCLUDE_ONCE: return "include_once";
    case INCLUDE_REQUIRE: return "require";
    case INCLUDE_REQUIRE_ONCE: return "require_once";
    default: return nullptr;
    }
}

extern "C" {
// These return the static name and the flags of an opcode; for a number above 198, null and 0.
const char* vorn_get_opcode_name(uint8_t opcode);
uint32_t vorn_get_opcode_flags(uint8_t opcode);
}
