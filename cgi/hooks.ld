/*
 * Every module has hooks that run at each start and with each request, scattered among code that most requests never
 * use. The kernel maps the 64 KB around each, so they would bring in the whole program, a page fault for each piece.
 * Here they are put side by side, found by their names. One that is missed only costs its 64 KB: `./dev bench start`
 * tells how much of the code an empty script holds.
 */
SECTIONS {
    .text.hooks : {
        *(.text.*startup* .text.*shutdown* .text.*_request* .text.*request_* .text.*post_deactivate*)
        *(.text.*start_module* .text.*end_module* .text.*_submodule_* .text.*run_hooks* .text.*_globals*)
        *(.text.*register* .text.*declare_* .text.*_handlers* .text.*_gets_implemented* .text.*create_incomplete_class*)
        *(.text.*OnUpdate* .text.*update_* .text.*guarded* .text.*_change* .text.*forget_*)
        *(.text.*_cache* .text.*_upload_hook* .text.*find_ks_* .text.*release_abandoned*)
    }
} INSERT BEFORE .text;
